// Makes core, TUN mode and desktop agree with what is committed, whatever happened before. It looks at what is, not at
// what was ordered, and mends in this order:
//
//     1. a core that runs something else than the committed configuration gets that; one that is gone is started
//     2. the core's groups get their nodes, if it has loaded a configuration since
//     3. a mixed port that the core could not open is moved to a free one
//     4. TUN mode without a device is tried again with a new core, and switched off if that doesn't help
//     5. the desktop's proxy points at the core if its switch is on, and is off without a core
//     6. the user is told which other ports the core can't have, such as that of the external controller
//
// Where all is well, a step costs one request or nothing. Changes calls it at the end of each change that needs it:
//
//     TRY(reconciler.reconcile(change, /*core_is_wanted=*/true, wait));
//
// Between changes it runs only if something has happened to the core: what another program, such as a panel, has changed
// there is taken back.
#pragma once

#include <mutex>

#include "brask-tolmo-task/triggered_task.h"
#include "config/change.h"
#include "core/manager/core_watch.h"
#include "core/runstate/run_state.h"

namespace tolmo {

class MixedPortFallback;
class OwnerWatch;
class PageEvents;
class ProxyControl;
class RuntimeGenerator;
class RuntimeUpdater;
class ChosenNodes;
class UsableRuntime;
namespace corelink {
class Mihomo;
}

class Reconciler {
public:
    struct Needs {
        Config& config;
        RunState& run_state;
        RuntimeGenerator& generator;
        RuntimeUpdater& updater;
        UsableRuntime& usable_runtime;
        CoreManager& manager;
        OwnerWatch& owner_watch;
        MixedPortFallback& port_fallback;
        ProxyControl& proxy;
        ChosenNodes& chosen_nodes;
        corelink::Mihomo const& core;
        PageEvents& events;
        std::atomic<bool> const& exiting;  // while it is set, nothing is mended any more
    };
    explicit Reconciler(Needs needs);
    ~Reconciler();

    // To be called without drafts. Fails if no core can run, or if the desktop doesn't take its setting; the other steps
    // are carried out all the same.
    Result<> reconcile(Change& change, bool core_is_wanted, Wait const& wait);

    // For the beginning of a change, which would give the core the earlier mode again.
    void keep_chosen_mode(Change& change, Wait const& wait);

    // Switches the TUN setting off, with a notice, if no core can have a device: before a core is built or started.
    void drop_impossible_tun(Change const& change);

    // Has a core started in the background in the place of one that the companion service has lost, unless another
    // owner's runs by now, or of one that has lost its TUN device. One that the service has started anew gets the
    // committed configuration. Never waits. The run state tells of the start at once, so that the user isn't asked about
    // a service that comes back by itself.
    void replace_lost_core();

    // Has what other programs have changed about the core taken back in the background. Never waits.
    void look_at_core();
    // Looks at the core when the user turns to the program, since not every change is told. A mode that was chosen is
    // kept.
    void check_soon();
    // Has TUN mode switched off in the background, if it has turned out that it can't work. Never waits.
    void on_run_state_changed();

private:
    Result<> run_committed_config(Change& change, bool core_is_wanted, Wait const& wait);
    Result<> start_core(Change& change, Wait const& wait);
    void open_mixed_port(Change& change, Wait const& wait);
    void bring_up_tun(Change& change, Wait const& wait);
    void turn_tun_off(Change& change, Wait const& wait);
    bool tun_must_be_turned_off() const;
    RunState::Start take_replacement();

    TriggeredTask in_background(std::string const& name, void (Reconciler::*work)(Wait const&));
    void reconcile_next(bool core_is_wanted, Wait const& wait);  // once the change under way has ended
    void await_silent_core(Wait const& wait);
    void check_core(Wait const& wait);
    void replace_hanging_core(Wait const& wait);
    void await_missed_service(Wait const& wait);
    void start_replacement(Wait const& wait);
    bool listeners_have_changed(Wait const& wait);

    Needs const needs_;
    std::atomic<bool> is_turning_tun_off_ = false;
    std::atomic<bool> looks_at_core_ = false;
    // Only when the user turns to the program: the service may have started the core again, with an earlier mode.
    std::atomic<bool> keeps_mode_ = false;
    std::mutex replacement_mutex_;
    RunState::Start replacement_;
    CoreWatch watch_;
    TriggeredTask silent_core_;  // looks again once a core answers that didn't say whether it has TUN
    TriggeredTask hanging_core_;
    TriggeredTask check_;
    TriggeredTask missed_service_;  // starts a core once the service answers that a start has missed
    TriggeredTask lost_core_;
};

}  // namespace tolmo
