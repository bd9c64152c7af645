#include "feat/core_control.h"

#include "brask-tolmo-logging/log.h"
#include "feat/mixed_port_fallback.h"
#include "tracing-marlow/span.h"

namespace tolmo {

Result<bool> CoreControl::init(Wait const& wait) {
    constexpr int max_retries = 3;
    Span span("init");
    auto& fallback = needs_.port_fallback;
    if (auto const blocked = fallback.last_mixed_port_fallback_failure())
        return fail("core startup blocked after mixed proxy port fallback failure: {}", *blocked);

    auto const exclusive = TRY(needs_.updater.wait_for_exclusive_update(wait));
    auto core_runs = [&] { return needs_.run_state.get_running_mode() != RunningMode::NotRunning; };
    auto started = needs_.manager.start_core(wait);
    for (int retry = 1; !started && !core_runs() && !wait.ended() && retry <= max_retries; ++retry) {
        auto const moved = fallback.ensure_mixed_port_available(exclusive, wait);
        if (!moved)
            return started.failure().context(fmt::format(
                "the mixed proxy port fallback did not rescue core startup: {}", moved.failure().full()));
        if (!*moved) break;
        span.record("retries", retry);
        log_warn(LogCategory::Core, "Retrying core startup after mixed proxy port fallback ({}/{}): {}",
                 retry, max_retries, started.failure().full());
        started = needs_.manager.start_core(wait);
    }
    fallback.announce_mixed_port_fallback();
    TRY(started);
    return core_runs();
}

Result<> CoreControl::restart_core(Wait const& wait) {
    Span span("restart_core");
    auto const guard = TRY(needs_.updater.begin_update());
    return needs_.manager.restart_core_inner(wait);
}

Result<> CoreControl::change_core(std::string_view name, Wait const& wait) {
    Span span("change_core");
    span.record("core", name);
    if (std::ranges::find(core_builds, name) == core_builds.end())
        return fail("invalid brask core: {}", name);
    {
        auto const held = TRY(needs_.config.config_change_lock.lock(wait));
        TRY(needs_.config.change_settings(held, [&](ITolmo& settings) { settings.brask_core = name; }));
    }
    return needs_.updater.update_config_and_require_valid(wait);
}

}  // namespace tolmo
