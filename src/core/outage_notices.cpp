#include "core/outage_notices.h"

#include "brask-tolmo-logging/log.h"
#include "config/config.h"
#include "core/notify/pending_failures.h"
#include "core/runstate/run_state.h"

namespace tolmo {

namespace {

// The user may change the settings while there is no core, which is no news then.
DesktopNotice::Kind known_as(DesktopNotice::Kind kind) {
    return kind == DesktopNotice::CoreStoppedAllDirect ? DesktopNotice::CoreStopped : kind;
}

bool is_without_profile(RunStateSnapshot const& state) {
    return state.profile_problem && state.profile_problem->kind != ProfileProblemKind::UpdateRefused;
}

}  // namespace

OutageNotices::OutageNotices(Needs needs)
    : needs_(std::move(needs)), check_("outage-notices", std::bind_front(&OutageNotices::check, this), [] {
          log_error(LogCategory::Core, "the check for outages panicked");
      }) {}

void OutageNotices::check(Wait const& wait) {
    auto const change = needs_.config.begin_change(wait);
    // A core that is about to be replaced is no outage. The end of its start has this called again.
    if (!change || !needs_.is_settled() || needs_.run_state.snapshot_run_state().is_starting) return;
    auto outage = find_outage();
    std::lock_guard guard(mutex_);
    auto const kind = outage ? std::optional(known_as(outage->kind)) : std::nullopt;
    if (std::exchange(told_, kind) != kind && outage)
        needs_.events.notify_if_page_is_hidden(std::move(*outage));
    // Which desktop it is doesn't change while the program runs, so one notification is enough.
    if (needs_.run_state.snapshot_run_state().view().system_proxy_ignored &&
        !std::exchange(ignored_proxy_is_told_, true))
        needs_.events.notify_if_page_is_hidden({DesktopNotice::SystemProxyIgnored});
    tell_of_lost_nodes();
}

// Both ways to protect programs end with the core. A desktop that refuses its new setting keeps pointing at the closed port,
// and its programs don't connect at all.
DesktopNotice OutageNotices::core_stopped() const {
    auto const settings = needs_.config.settings.data();
    bool const was_protecting =
        value_of<&ITolmo::enable_tun_mode>(*settings) || value_of<&ITolmo::enable_system_proxy>(*settings);
    auto const state = needs_.run_state.snapshot_run_state();
    bool const is_direct = was_protecting && state.system_proxy != SystemProxyState::Active;
    return {is_direct ? DesktopNotice::CoreStoppedAllDirect : DesktopNotice::CoreStopped};
}

// An update can rename all nodes at once, so one notice tells of all groups.
void OutageNotices::tell_of_lost_nodes() {
    auto const state = needs_.run_state.snapshot_run_state();
    // Without a core and a profile no group is in use. Nodes that are lost meanwhile are told once there are both.
    if (!state.core_is_ready() || is_without_profile(state)) return;
    auto const told = std::exchange(told_nodes_, {});
    DesktopNotice notice{DesktopNotice::NodeLost};
    for (auto const& [group, node, used, _] : state.lost_nodes) {
        told_nodes_.emplace(group, node);
        if (!told.contains({group, node}))
            notice.each.push_back({{"group", group}, {"node", node}, {"used", used}});
    }
    if (!notice.each.empty()) needs_.events.notify_if_page_is_hidden(std::move(notice));
}

std::optional<DesktopNotice> OutageNotices::find_outage() const {
    auto const state = needs_.run_state.snapshot_run_state();
    if (!state.core_is_ready()) return core_stopped();

    auto const& problem = state.profile_problem;
    auto const profiles = needs_.config.profiles.data();
    auto const* profile = profiles->current_item();
    if (problem && problem->kind == ProfileProblemKind::Refused && profile)
        return DesktopNotice{DesktopNotice::ProfileNotUsed, {{"name", profile->name.value_or("").str()}}};

    // Without the profile, all else in it is missing too.
    if (state.missing_chain_node && !is_without_profile(state))
        return DesktopNotice{DesktopNotice::ChainLost, {{"name", *state.missing_chain_node}}};

    if (value_of<&ITolmo::enable_system_proxy>(*needs_.config.settings.data()) &&
        state.system_proxy != SystemProxyState::Active)
        return DesktopNotice{needs_.failures.snapshot_pending_failures().empty()
                                 ? DesktopNotice::SystemProxyLost
                                 : DesktopNotice::SystemProxyFailed};
    if (!state.closed_listeners.empty())
        return DesktopNotice{DesktopNotice::PortUnavailable,
                             {{"port", std::to_string(state.closed_listeners.front().port)}}};
    return std::nullopt;
}

void OutageNotices::on_action_failed(DesktopNotice notice) {
    std::lock_guard guard(mutex_);
    if (!needs_.run_state.snapshot_run_state().core_is_ready()) {
        notice = core_stopped();
        told_ = known_as(notice.kind);
    }
    needs_.events.notify_if_page_is_hidden(std::move(notice));
}

}  // namespace tolmo
