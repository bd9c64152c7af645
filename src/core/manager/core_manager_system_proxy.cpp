// Keeps the desktop's proxy setting in step with the core.
#include "brask-tolmo-faults/fault.h"
#include "brask-tolmo-task/retry.h"
#include "config/config.h"
#include "core/manager/core_manager.h"
#include "core/notify/pending_failures.h"
#include "core/proxy_control/proxy_control.h"
#include "core/service/owner_sessions.h"
#include "corelink/mihomo.h"
#include "ipc/system_proxy_error.h"
#include "platform/listening.h"
#include "tracing-marlow/span.h"

namespace tolmo {

namespace {

Failure core_not_ready(std::string why) {
    return Failure(std::move(why)).context(SystemProxyError{SystemProxyErrorKind::CoreNotReady});
}

}  // namespace

// The core reports its mixed port as 0 until that is open, for a moment after every start. If another program has only the
// port's UDP half, the core reports the port though it doesn't listen there, so this connects to it as well. A core that
// is too busy to answer counts as one with an open port. Once the core has loaded its configuration, it has tried to open
// the port and won't try again, so waiting longer is no use.
Result<> CoreManager::check_mixed_port_is_open(Wait const& wait) const {
    using namespace std::chrono_literals;
    auto const stamp = core_stamp();
    auto const is_open_at = [&](std::uint16_t port) {
        return port != 0 && !refuses_connections({*IpAddress::parse("127.0.0.1"), port}, wait);
    };
    std::unique_lock lock(mutex_);
    auto const seen = open_port_;
    lock.unlock();
    if (core_is_ready() && seen.stamp == stamp && is_open_at(seen.number)) return {};

    bool is_open = false;
    int times_closed = 0;  // another program's reload opens it again within a moment
    retry_until_done({.attempts = 250, .delay = 20ms}, wait, [&] {
        if (!core_is_ready() || needs_.exiting) return is_open = true;
        auto const open = needs_.core.get_open_listeners(Wait(wait, 1s));
        is_open = !open || is_open_at(open->mixed_port);
        if (open && is_open) {
            std::lock_guard guard(mutex_);
            open_port_ = {stamp, open->mixed_port};
        }
        return is_open || (open->has_loaded && ++times_closed == 5);
    });
    if (!core_is_ready()) return fail("the core has ended");
    if (is_open) return {};
    return fail("the core could not open the mixed proxy port {}", needs_.config.get_effective_mixed_port());
}

Result<> CoreManager::apply_proxy_settings(ProxyReach reach, Wait const& wait, FailedOperation operation) {
    auto const held = TRY(needs_.run_state.lifecycle_lock.lock(wait));
    if (value_of<&ITolmo::enable_system_proxy>(*needs_.config.settings.latest()))
        return apply_proxy_after_start(held, reach, wait, operation);
    TRY(needs_.proxy.apply(reach, wait, operation));
    needs_.proxy.refresh_proxy_guard(wait);
    return {};
}

Result<> CoreManager::follow_proxy_setting(Wait const& wait) {
    auto& proxy = needs_.proxy;
    bool const is_wanted = value_of<&ITolmo::enable_system_proxy>(*needs_.config.settings.data());
    if (!core_is_ready()) {
        // A killed run may have left it on.
        if (proxy.is_off() || (!is_wanted && !proxy.may_be_on())) return {};
        auto const held = TRY(needs_.run_state.lifecycle_lock.lock(wait));
        return core_is_ready() ? Result<>() : proxy.clear_with_retry(wait);
    }
    if (proxy.is_applied()) return {};
    auto const applied = proxy.desktop_is_silent() ? Result<>(ProxySettingsError::silent_desktop())
                                                   : apply_proxy_settings(ProxyReach::UnlessTakenAway, wait);
    if (applied || wait.ended()) return applied;
    if (!is_wanted && !proxy.may_be_on()) {
        proxy.keep_applying(wait);
        return {};
    }
    bool is_told = false;
    if (!proxy.desktop_is_silent()) {
        // The desktop must not keep pointing at a port that the core has left.
        auto const cleared = proxy.clear_with_retry(wait);
        if (cleared && proxy.is_applied()) return {};
        is_told = !cleared;
    }
    if (!is_told)
        needs_.failures.record_proxy_failure(FailedOperation::SystemProxyRestore, applied.failure());
    if (!applied.failure().find<ProxySettingsError>()) return applied;
    proxy.keep_applying(wait);
    return proxy_not_written(applied.failure());
}

Result<> CoreManager::apply_proxy_after_start(LifecycleLock::Held const&, ProxyReach reach, Wait const& wait,
                                              FailedOperation operation) {
    auto const mode = needs_.run_state.get_running_mode();
    auto const readiness = needs_.run_state.readiness();
    auto const owner_generation = needs_.sessions.owner_generation();
    bool const is_service = mode == RunningMode::Service;
    Span span("apply_proxy_after_start");
    span.record("mode", text_of(mode));
    if (readiness.is_ready()) span.record("readiness_generation", readiness.word);
    span.record("owner_generation", owner_generation);
    if (!readiness.is_ready() || mode == RunningMode::NotRunning)
        return core_not_ready("cannot apply system proxy before core readiness");
    if (auto const open = check_mixed_port_is_open(wait); !open)
        return core_not_ready(open.failure().message());

    // Readiness and ownership may end without the lifecycle lock. The end of the change then clears the proxy.
    auto check_core_is_same = [&](std::string_view step) -> Result<> {
        bool const is_lost = is_service && needs_.sessions.owner_generation() != owner_generation;
        if (needs_.run_state.readiness() == readiness && !is_lost) return {};
        return core_not_ready(fmt::format("core readiness changed while {}", step));
    };
    TRY(needs_.proxy.apply(reach, wait, operation));
    TRY(check_core_is_same("applying system proxy"));
    needs_.proxy.refresh_proxy_guard(wait);
    TRY(check_core_is_same("refreshing the system proxy guard"));
    needs_.events.announce_refresh(TolmoEvent::RefreshTolmo);
    return {};
}

}  // namespace tolmo
