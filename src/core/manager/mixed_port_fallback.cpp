#include "core/manager/mixed_port_fallback.h"

#include <algorithm>
#include <set>

#include "brask-tolmo-logging/log.h"
#include "core/listener_probe.h"
#include "core/manager/sidecar.h"
#include "core/runstate/run_state.h"
#include "core/service/service_mode.h"
#include "corelink/mihomo.h"

namespace tolmo {

namespace {

// The ports that other listeners of the core have, or may get with one switch.
std::set<std::uint16_t> collect_fallback_excluded_ports(Mapping const& config, ITolmo const& settings) {
    std::set<std::uint16_t> ports;
    if (auto controller = SocketAddress::parse(BraskInfo::from_config(config).server))
        ports.insert(controller->port);
    for (auto key : {"socks-port", "port", "redir-port", "tproxy-port"})
        if (auto port = parse_port(config[key])) ports.insert(*port);
    for (auto port : {settings.tolmo_socks_port, settings.tolmo_port})
        if (port) ports.insert(*port);
    return ports;
}

// Tries each port above 1024 once, beginning after the taken one.
Result<std::uint16_t> scan_mixed_port_fallback(std::uint16_t taken, std::set<std::uint16_t> const& excluded,
                                               std::vector<IpAddress> const& scope, Wait const& wait) {
    constexpr std::uint16_t lowest = 1025, highest = 65535;
    auto port = taken;
    for (int tried = 0; tried <= highest - lowest; ++tried) {
        if (wait.ended()) return wait.failure();
        port = port < lowest || port == highest ? lowest : port + 1;
        if (port == taken || excluded.contains(port)) continue;
        if (std::holds_alternative<probe_outcome::Available>(probe_mixed_port(scope, port, wait)))
            return port;
    }
    return fail("no eligible mixed proxy port is available");
}

}  // namespace

bool MixedPortFallback::choose_free_mixed_port(Change const&, Wait const& wait) {
    auto const move = find_fallback(wait);
    if (!move && !wait.ended()) {
        auto const& text = move.failure().message();
        log_error(LogCategory::Config, "Automatic mixed proxy port fallback failed: {}", text);
        needs_.events.post_notice_once_loaded(NoticeStatus::MixedPortFallbackError, text);
    }
    if (!move || !*move) return false;
    needs_.config.runtime_mixed_port_override = (*move)->fallback;
    add_pending(**move);
    return true;
}

bool MixedPortFallback::is_our_cores(std::uint16_t port, Wait const& wait) const {
    // The service may have kept a core of an earlier run.
    if (needs_.run_state.get_running_mode() == RunningMode::NotRunning)
        return needs_.service.core_holds_port(port, wait);
    // A core that hangs has its port until it is replaced.
    auto const settings = needs_.core.get_settings(wait);
    if (!settings || parse_port((*settings)["mixed-port"]) == port) return true;
    // The change that is under way may take it from another listener, as after a restored backup.
    auto const next = needs_.config.core_config.latest();
    return std::ranges::any_of(std::array{"socks-port", "port"}, [&](auto const* key) {
        return parse_port((*settings)[key]) == port && parse_port(next->config[key]) != port;
    });
}

Result<std::optional<MixedPortFallback::PendingMixedPortFallback>> MixedPortFallback::find_fallback(
    Wait const& wait) const {
    // A core that was launched early found its port free, and may have opened it by now.
    if (needs_.sidecar.early_core()) return std::nullopt;
    auto const& config = needs_.config;
    auto const core = config.core_config.latest();
    std::uint16_t const earlier_override = config.runtime_mixed_port_override;
    auto const port = earlier_override ? earlier_override : core->mixed_port();
    auto const scope =
        TRY(derive_listener_scope(core->config).context("failed to derive mixed proxy listener scope"));
    if (is_our_cores(port, wait)) {
        log_info(LogCategory::Setup,
                 "Mixed proxy port {} belongs to the current user's managed core; skipping fallback", port);
        return std::nullopt;
    }
    auto const conflict = conflict_of(probe_mixed_port(scope, port, wait));
    // Only the service's core may open it. Which core will run isn't known before one does.
    bool const is_reserved =
        !conflict && port < 1024 && needs_.run_state.get_running_mode() == RunningMode::Sidecar;
    if (!conflict)
        log_warn(LogCategory::Setup, "Could not establish whether mixed proxy port {} is free ({}); {}", port,
                 conflict.failure().message(), is_reserved ? "looking for another" : "keeping it");
    if (!is_reserved && (!conflict || !*conflict)) return std::nullopt;

    auto const excluded = collect_fallback_excluded_ports(core->config, *config.settings.latest());
    return PendingMixedPortFallback{port, TRY(scan_mixed_port_fallback(port, excluded, scope, wait))};
}

void MixedPortFallback::add_pending(PendingMixedPortFallback const& move) {
    log_warn(LogCategory::Config,
             "Mixed proxy port {} is externally occupied; serving on {} for this session only",
             move.requested, move.fallback);
    std::lock_guard guard(mutex_);
    pending_ = {pending_ ? pending_->requested : move.requested, move.fallback};
}

void MixedPortFallback::announce_mixed_port_fallback() {
    std::lock_guard guard(mutex_);
    if (auto const moved = std::exchange(pending_, std::nullopt))
        needs_.events.post_notice_once_loaded(NoticeStatus::MixedPortFallback,
                                              fmt::format("{},{}", moved->requested, moved->fallback));
}

}  // namespace tolmo
