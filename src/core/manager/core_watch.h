// Notices what other programs, such as a panel, change about the running core: another mode, or a closed mixed port. The
// mode is kept, and the rest taken back. Also finds the ports that the core can't have, since another program does.
//
//     watch.follow_core();                                 // at the end of each change
//     if (watch.core_has_changed(true, wait)) …            // costs one request
//     watch.take_back_changes(wait);                       // within a change
//     if (auto closed = watch.find_closed_listeners(wait)) run_state.set<&RunFacts::closed_listeners>(*closed);
//
// The kernel tells of the mixed port's end. Nobody tells of the rest, so the program looks when the user turns to it. Only
// whether the core still answers is asked every minute.
// TUN mode has a watch of its own (tun_watch.h).
#pragma once

#include "brask-tolmo-task/watch_task.h"
#include "config/change.h"
#include "core/manager/core_manager.h"
#include "data/value.h"

namespace tolmo {

class OwnerWatch;

class CoreWatch {
public:
    struct Needs {
        Config& config;
        CoreManager& manager;
        OwnerWatch& owner_watch;
        corelink::Mihomo const& core;
        std::function<void()> on_port_end;  // these never wait
        std::function<void()> on_silence;
    };
    explicit CoreWatch(Needs needs);

    // To be called once the core has been given what is committed.
    void follow_core();
    // Without `counts_mode`, another mode alone is no change: the service may have started the core again with it.
    bool core_has_changed(bool counts_mode, Wait const& wait) const;
    // In a panel, the user chooses a mode as in the tray. So it becomes the setting. To be called before the core is given
    // anything else.
    void keep_chosen_mode(Change& change, Wait const& wait);
    // Whether the core may have been started again since it was last followed, with an earlier mode.
    bool may_have_restarted() const { return port_has_ended_; }
    bool has_port_again(Wait const& wait) const;
    void take_back_changes(Wait const& wait);

    // What is switched on and lacks its port. The proxy ports are opened once they are free, by take_back_changes(); the
    // controller only by the core's next start. Nothing if the core doesn't answer.
    std::optional<std::vector<ClosedListener>> find_closed_listeners(Wait const& wait);

private:
    void watch_port(std::uint16_t port, Wait const& wait);
    void note_restart();
    // As the patch that takes them back. Empty for a core that isn't followed yet.
    Mapping find_changes(Wait const& wait) const;
    std::optional<Mapping> get_settings_once_started(Wait const& wait) const;
    bool controller_is_open(Mapping const& config, Wait const& wait);
    bool core_answers_at_controller(Mapping const& config, Wait const& wait) const;

    Needs const needs_;
    mutable std::mutex mutex_;
    Readiness followed_;
    std::uint16_t port_ = 0;
    std::atomic<bool> port_has_ended_ = false;
    Readiness asked_at_controller_;  // the core of which this is known:
    bool controller_is_open_ = false;
    WatchTask<std::uint16_t> port_watch_;
};

}  // namespace tolmo
