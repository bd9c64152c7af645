// Keeps the desktop's proxy setting in step with the core.
#include "brask-tolmo-task/retry.h"
#include "config/config.h"
#include "core/manager/core_manager.h"
#include "core/notify/pending_failures.h"
#include "core/proxy_control/proxy_control.h"
#include "core/service/owner_sessions.h"
#include "core/service/service_core.h"
#include "corelink/mihomo.h"
#include "ipc/system_proxy_error.h"
#include "tracing-marlow/span.h"

namespace tolmo {

namespace {

// The kind goes along as context, so that callers can tell this case from other proxy failures
// without reading the text.
Failure core_not_ready(std::string why) {
    return Failure(std::move(why)).context(SystemProxyError{SystemProxyErrorKind::CoreNotReady});
}

// A core whose port is taken runs on and reports 0, as every core does for a moment after its start. Without an
// answer nothing is known against it.
bool lacks_mixed_port(CoreManager::Needs const& needs, Wait const& wait) {
    using namespace std::chrono_literals;
    // The retry is done at a port other than 0, without an answer or when the program exits, and
    // each of these gives false here. Only a port that stays at 0 gives true: 50 attempts with 100
    // ms between them take about five seconds, plus the time for the answers.
    return !retry_until_done({.attempts = 50, .delay = 100ms}, wait, [&] {
        auto const port = needs.core.get_mixed_port(Wait(wait, 1s));
        return !port || *port != 0 || needs.exiting;
    });
}

}  // namespace

// Takes the lifecycle lock itself, so it must not be called by code that holds it; such code calls
// apply_proxy_after_start().
Result<> CoreManager::apply_proxy_settings(Wait const& wait, FailedOperation operation) {
    auto const held = TRY(needs_.run_state.lifecycle_lock.lock(wait));
    if (needs_.config.settings.latest()->enable_system_proxy.value_or(false))
        return apply_proxy_after_start(held, wait, operation);
    // Switched off or never set, the proxy needs no core, so neither readiness nor the port is
    // looked at.
    TRY(needs_.proxy.apply(wait, operation));
    needs_.proxy.refresh_proxy_guard(wait);
    return {};
}

Result<> CoreManager::apply_proxy_after_start(LifecycleLock::Held const&, Wait const& wait,
                                              FailedOperation operation) {
    // These three are read before anything is changed. undo_if_core_changed() compares against
    // them later, so reading them after apply() would hide a core that ended meanwhile.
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
    // Asked only if the proxy is to be on; otherwise a start would wait some seconds for a port
    // that the desktop won't use.
    if (needs_.config.settings.latest()->enable_system_proxy == true && lacks_mixed_port(needs_, wait))
        return core_not_ready(fmt::format("the core could not open the mixed proxy port {}",
                                          needs_.config.get_effective_mixed_port()));

    // Readiness and ownership may end without the lifecycle lock.
    auto undo_if_core_changed = [&](std::string_view step) -> Result<> {
        // The owner's generation counts only in service mode. A child of our own doesn't depend on
        // it.
        bool const is_lost = is_service && needs_.sessions.owner_generation() != owner_generation;
        if (needs_.run_state.readiness() == readiness && !is_lost) return {};
        // The result is kept until the guard has stopped, so a failed clearing can't leave the
        // guard at work. Even a successful undo ends in a failure, since the proxy that was asked
        // for isn't set.
        auto const cleared = needs_.proxy.clear_with_retry(wait, operation);
        needs_.proxy.stop_guard_exclusive(wait);
        TRY(cleared);
        return core_not_ready(fmt::format("core readiness changed while {}", step));
    };
    TRY(needs_.proxy.apply(wait, operation));
    // Checked once before the guard is refreshed, so that it isn't started for a core that has
    // gone, and once more after, since the core can end during that step too.
    TRY(undo_if_core_changed("applying system proxy"));
    needs_.proxy.refresh_proxy_guard(wait);
    TRY(undo_if_core_changed("refreshing the system proxy guard"));
    if (is_service) needs_.proxy.install_service_guard(needs_.service_core.proxy_sender());
    // Reached only if both checks passed, so neither the page nor the pending failures hear of a
    // success that was undone.
    needs_.events.announce_refresh(TolmoEvent::RefreshTolmo);
    needs_.failures.clear_sidecar_failure();
    return {};
}

}  // namespace tolmo
