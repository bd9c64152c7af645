// Tells by a desktop notification what has broken while no page was shown: the core that has ended, a profile that it
// can't use, a chain that lacks a node, a desktop that no longer uses the proxy or whose programs ignore it, or a port that
// another program has. Of several, the one that explains the others; each once. Nodes that groups have lost are told
// beside these.
//
//     outages.check_soon();                                  // after every change of the run state
//     outages.on_action_failed({DesktopNotice::SystemProxyFailed});
#pragma once

#include <set>

#include "brask-tolmo-task/triggered_task.h"
#include "core/notify/desktop_notice.h"

namespace tolmo {

class Config;
class PageEvents;
class PendingFailures;
class RunState;

class OutageNotices {
public:
    struct Needs {
        Config& config;
        RunState const& run_state;
        PendingFailures const& failures;
        PageEvents& events;
        std::function<bool()> is_settled;  // neither starting nor exiting
    };
    explicit OutageNotices(Needs needs);

    // Looks once the change under way has ended, since that may mend it. Never waits.
    void check_soon() { check_.trigger(); }

    // For what the user has asked for in the tray or by a hotkey. Without a core, that is told as the reason.
    void on_action_failed(DesktopNotice notice);

private:
    void check(Wait const& wait);
    std::optional<DesktopNotice> find_outage() const;
    DesktopNotice core_stopped() const;
    void tell_of_lost_nodes();

    Needs const needs_;
    std::mutex mutex_;
    std::optional<DesktopNotice::Kind> told_;
    std::set<std::pair<std::string, std::string>> told_nodes_;  // groups with the nodes that they have lost
    bool ignored_proxy_is_told_ = false;
    TriggeredTask check_;
};

}  // namespace tolmo
