/*
 * Starts, restarts and exchanges the core, each time within one change that Changes::make runs.
 * The usual path is to prepare a usable runtime configuration, start the core with it and then let
 * the reconciler bring the rest in line. prepare_runtime_config is meant to come before init,
 * which builds a configuration itself only if there is none. Both restarts share start_anew, which
 * decides whether the present configuration may be used again.
 */
#include "feat/core_control.h"

#include "brask-tolmo-logging/log.h"
#include "core/manager/mixed_port_fallback.h"
#include "core/manager/reconciler.h"
#include "core/manager/usable_runtime.h"
#include "core/validate/geo_data_files.h"
#include "tracing-marlow/span.h"

namespace tolmo {

// An impossible TUN is dropped and a free port chosen before the build, so that the configuration
// takes both in.
Result<> CoreControl::prepare_runtime_config(Wait const& wait) {
    return needs_.changes.make(TRY(needs_.config.begin_change(wait)), wait, [&](Change& change) {
        needs_.reconciler.drop_impossible_tun(change);
        needs_.port_fallback.choose_free_mixed_port(change, wait);
        return needs_.usable_runtime.prepare(change, wait);
    });
}

// Starts the core at most four times: once, and then up to three retries, each with a
// configuration built anew. A failure is returned only if no core is ready in the end.
Result<bool> CoreControl::init(Wait const& wait) {
    constexpr int max_retries = 3;
    Span span("init");
    auto& fallback = needs_.port_fallback;
    return needs_.changes.make(
        TRY(needs_.config.begin_change(wait)), wait, [&](Change& change) -> Result<bool> {
            // The first try has failed, mostly since the disk is full.
            if (!needs_.config.runtime.data()->config) TRY(needs_.usable_runtime.prepare(change, wait));
            auto started = needs_.manager.start_core(wait, "the program starts", OthersCore::IsReplaced);
            for (int retry = 1; !started && !wait.ended() && retry <= max_retries; ++retry) {
                // Asked on each round before the decision to go on, since another port is by
                // itself a reason to retry.
                bool const has_other_port = fallback.choose_free_mixed_port(change, wait);
                // At a login the machine may have been too busy. By now the core's files are in memory.
                bool const was_slow = retry == 1 && is_unanswering(started.failure());
                // A start without an answer gets one more try. In round 2 `was_slow` is false and
                // may_be_refused denies such failures, so only another port keeps the loop going.
                if (!has_other_port && !was_slow && !may_be_refused(started.failure())) break;
                span.record("retries", retry);
                log_warn(LogCategory::Core, "Retrying core startup after {} ({}/{}): {}",
                         has_other_port ? "mixed proxy port fallback"
                         : was_slow     ? "a start without an answer"
                                        : "an unchecked configuration",
                         retry, max_retries, started.failure().full());
                TRY(needs_.usable_runtime.prepare(change, wait));
                started = needs_.manager.start_core(wait, "the first try has failed", OthersCore::IsReplaced);
            }
            // From here `started` may hold the reconciler's failure although the core itself has
            // started.
            if (started) started = needs_.reconciler.reconcile(change, false, wait);
            fallback.announce_mixed_port_fallback();
            // Readiness decides, not `started`. With no core ready, a failure is returned; with a
            // ready core the same failure is only logged and the answer is true.
            bool const is_ready = needs_.manager.core_is_ready();
            if (!is_ready) TRY(started);
            if (!started)
                log_failure(LogCategory::Core, started.failure());  // of the desktop, which has a banner
            return is_ready;
        });
}

// Unlike restart_core_after_change, this passes on a failure of the reconciler even if the core is
// ready.
Result<> CoreControl::restart_core(Wait const& wait, std::string_view reason) {
    Span span("restart_core");
    return needs_.changes.make(TRY(needs_.config.begin_update(wait)), wait, [&](Change& change) -> Result<> {
        TRY(start_anew(change, reason, wait));
        return needs_.reconciler.reconcile(change, true, wait);
    });
}

Result<> CoreControl::restart_core_after_change(Wait const& wait, std::string_view reason,
                                                std::function<void()> const& undo) {
    return needs_.changes.make(TRY(needs_.config.begin_change(wait)), wait, [&](Change& change) -> Result<> {
        // Kept without TRY, because a failed start must still reach `undo` below.
        auto restarted = start_anew(change, reason, wait);
        if (restarted) {
            restarted = needs_.reconciler.reconcile(change, true, wait);
            if (restarted || needs_.manager.core_is_ready())
                return {};  // what the desktop refuses has a banner
        }
        // Has to run in here, as `make` brings the old core back once this failure is returned.
        undo();
        return restarted;
    });
}

Result<> CoreControl::start_anew(Change& change, std::string_view reason, Wait const& wait) {
    // What kept the profile or some nodes out may have passed, as with another core, and geo data may be gone, or have come.
    auto const runtime = needs_.config.runtime.data();
    // A copy, since leave_out_missing_geo_data works on what it is given. Only whether it would
    // leave something out matters here. It comes last in the condition, so it is skipped when
    // another reason already calls for a build.
    auto config = runtime->config.value_or(Mapping());
    if (!needs_.manager.core_is_ready() || runtime->profile_problem || !runtime->left_out_nodes.empty() ||
        !runtime->missing_geo_data.empty() || !leave_out_missing_geo_data(config).empty())
        TRY(needs_.usable_runtime.prepare(change, wait));
    needs_.manager.ask_refusing_service_again(wait);
    auto restarted = needs_.manager.restart_core_inner(wait, reason, OthersCore::IsReplaced);
    // One second try, and only if the configuration may be at fault; other failures go straight to
    // the caller.
    if (!restarted && may_be_refused(restarted.failure())) {
        TRY(needs_.usable_runtime.prepare(change, wait));
        restarted =
            needs_.manager.restart_core_inner(wait, "the first try has failed", OthersCore::IsReplaced);
    }
    return restarted;
}

// The core may refuse a configuration that it has accepted before.
bool CoreControl::may_be_refused(Failure const& start) {
    // Without an answer the start says nothing about the configuration, so the validator isn't
    // asked.
    return !is_unanswering(start) && needs_.validator.must_check_again();
}

Result<> CoreControl::change_core(std::string_view name, Wait const& wait) {
    Span span("change_core");
    span.record("core", name);
    // Checked before a change begins, so an unknown name is refused without touching the settings.
    if (std::ranges::find(core_builds, name) == core_builds.end())
        return fail("invalid brask core: {}", name);
    return needs_.changes.make(TRY(needs_.config.begin_update(wait)), wait, [&](Change& change) -> Result<> {
        needs_.config.settings.draft_mut([&](ITolmo& settings) { settings.brask_core = name; });
        // Two kinds of failure: TRY returns when the preparation itself fails, the next line when
        // it has ended with a verdict against the configuration.
        auto const outcome = TRY(needs_.updater.prepare_core_config(change, wait));
        if (!outcome.is_valid()) return outcome.failure();
        needs_.manager.ask_refusing_service_again(wait);
        TRY(needs_.manager.restart_core_inner(wait, "the user has chosen another build of it"));
        // Last, so the new build is stored only after the core has restarted with it.
        return change.commit();
    });
}

}  // namespace tolmo
