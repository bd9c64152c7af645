/*
 * Applies a set of proxy ports as one change: the numbers are checked, an update is begun, the
 * drafts are edited, the core follows them, and only then is the change committed. If no core
 * runs, the configuration is merely prepared and the ports are probed. A taken port is reported as
 * a conflict inside a successful result, other trouble as a failure, and both return before the
 * commit.
 */
#include "feat/proxy_ports.h"

#include "brask-tolmo-logging/log.h"
#include "core/notify/page_events.h"
#include "core/runstate/run_state.h"

namespace tolmo {

namespace {

// A listener that is switched off needs a port too.
Result<> check_numbers(ProxyPortSettings const& ports) {
    // The type already caps a port at 65535, so zero is the one number left to refuse.
    std::pair<std::string_view, std::uint16_t> const all[] = {{"mixed", ports.mixed_port},
                                                              {"SOCKS", ports.socks.port},
                                                              {"HTTP", ports.http.port},
                                                              {"redir", ports.redir.port},
                                                              {"TProxy", ports.tproxy.port}};
    for (auto [name, port] : all)
        if (port == 0) return fail("{} proxy port must be between 1 and 65535", name);
    return {};
}

}  // namespace

void ProxyPorts::edit_drafts(ProxyPortSettings const& ports) {
    // A port that stood in for a taken one would otherwise hide the one chosen here.
    needs_.config.runtime_mixed_port_override = 0;
    needs_.config.core_config.draft_mut([&](IBraskTemp& draft) {
        draft.patch_config(
            {{"mixed-port", ports.mixed_port}, {"socks-port", ports.socks.port}, {"port", ports.http.port}});
    });
    // The port numbers go into both documents, but whether a listener is enabled is kept in the
    // settings alone.
    needs_.config.settings.draft_mut([&](ITolmo& draft) {
        draft.tolmo_mixed_port = ports.mixed_port;
        draft.tolmo_socks_port = ports.socks.port;
        draft.tolmo_socks_enabled = ports.socks.enabled;
        draft.tolmo_port = ports.http.port;
        draft.tolmo_http_enabled = ports.http.enabled;
    });
}

Result<SaveProxyPortsOutcome> ProxyPorts::save_proxy_ports(Wait const& wait, ProxyPortSettings const& ports) {
    // Comes before begin_update(), so that bad numbers fail without claiming the update.
    TRY(check_numbers(ports));
    return needs_.changes.make(TRY(needs_.config.begin_update(wait)), wait,
                               [&](Change& change) { return save_within(change, ports, wait); });
}

// Folds two kinds of trouble into one Result: a preparation that couldn't be carried out, and one
// that ended with an invalid configuration.
Result<> ProxyPorts::prepare(Change const& change, Wait const& wait) {
    auto const outcome = TRY(needs_.updater.prepare_core_config(change, wait));
    return outcome.is_valid() ? Result<>() : outcome.failure();
}

Result<SaveProxyPortsOutcome> ProxyPorts::save_within(Change& change, ProxyPortSettings const& ports,
                                                      Wait const& wait) {
    // Meanwhile the PAC script would name a port that isn't open yet.
    needs_.run_state.core_running = false;
    // A shared_ptr calls its deleter even for a null pointer, so the flag is synchronised on every
    // way out, the early returns of TRY included.
    std::shared_ptr<void> const on_return(nullptr, [&](void*) { needs_.run_state.sync_core_running(); });
    edit_drafts(ports);
    bool const core_runs = needs_.run_state.get_running_mode() != RunningMode::NotRunning;
    // A running core that accepts the settings needs no probe afterwards. A stopped one is probed
    // even if the preparation succeeds, since nothing has tried to open the ports yet.
    auto const applied = core_runs ? needs_.updater.follow_settings(change, wait) : prepare(change, wait);
    // Another program may have taken a port while the core went over to it. This looks at the drafts, which hold the new
    // ports, and so comes before they are discarded.
    if (!core_runs || !applied)
        if (auto const taken = TRY(needs_.updater.find_port_conflict(change, wait))) {
            // The conflict returned below doesn't carry this failure, so the log is where it
            // remains.
            if (!applied)
                log_warn(LogCategory::Config, "The ports are not saved: {}", applied.failure().full());
            return SaveProxyPortsOutcome(*taken);
        }
    if (!applied) return applied.failure().context("failed to activate the proxy port configuration");
    // Precedes the announcements, so that a page that reads again finds the new ports stored.
    TRY(change.commit().context("failed to persist selected proxy ports"));
    needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
    needs_.events.announce_refresh(TolmoEvent::RefreshTolmo);
    log_info(LogCategory::Config, "Proxy port configuration applied and persisted");
    return SaveProxyPortsOutcome(save_ports::Saved());
}

}  // namespace tolmo
