/*
 * Compares the running core with the committed configuration and mends what differs. reconcile
 * does this within a change, and its steps build on each other: a core must be ready before its
 * mixed port and TUN device are looked at, and the desktop's proxy follows last, when the port is
 * settled. The background tasks wait for an event or an answer, begin a change of their own and
 * then call reconcile too. They share two flags that collect requests for check_core, and a
 * pending start that replace_lost_core hands to start_replacement under a mutex.
 */
#include "core/manager/reconciler.h"

#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-task/retry.h"
#include "config/config.h"
#include "core/manager/core_manager.h"
#include "core/manager/mixed_port_fallback.h"
#include "core/manager/usable_runtime.h"
#include "core/proxy_control/proxy_control.h"
#include "core/selection/chosen_nodes.h"
#include "core/service/owner_watch.h"
#include "corelink/mihomo.h"
#include "tracing-marlow/span.h"

namespace tolmo {

using namespace std::chrono_literals;

namespace {
constexpr auto category = LogCategory::Core;
}

Reconciler::Reconciler(Needs needs)
    : needs_(needs),
      watch_({needs.config, needs.manager, needs.owner_watch, needs.core, [this] { look_at_core(); },
              [this] { hanging_core_.trigger(); }}),
      silent_core_(in_background("silent-core", &Reconciler::await_silent_core)),
      hanging_core_(in_background("hanging-core", &Reconciler::replace_hanging_core)),
      check_(in_background("core-check", &Reconciler::check_core)),
      missed_service_(in_background("missed-service", &Reconciler::await_missed_service)),
      lost_core_(in_background("lost-core", &Reconciler::start_replacement)) {}

// The tasks trigger each other.
Reconciler::~Reconciler() {
    // All are stopped while every member still exists. Members end in reverse order, so
    // missed_service_ would be gone before check_, whose reconcile can still trigger it.
    for (auto* task : {&silent_core_, &hanging_core_, &check_, &missed_service_, &lost_core_}) task->stop();
}

TriggeredTask Reconciler::in_background(std::string const& name, void (Reconciler::*work)(Wait const&)) {
    // The task keeps a plain pointer to this object, so it must not outlive it. The name is copied
    // into the handler.
    return {name, std::bind_front(work, this), [name] { log_error(category, "the task {} panicked", name); }};
}

// For tasks that hold no change yet. If none can be begun, nothing is done.
void Reconciler::reconcile_next(bool core_is_wanted, Wait const& wait) {
    if (auto change = needs_.config.begin_change(wait))
        (void)reconcile(*change, core_is_wanted, wait).ok();  // logs
}

// A step that fails doesn't keep the later ones from running. A failure to get the core running is
// returned before one of the desktop, which would otherwise hide it.
Result<> Reconciler::reconcile(Change& change, bool core_is_wanted, Wait const& wait) {
    if (needs_.exiting) return {};
    Span span("reconcile");
    watch_.take_back_changes(wait);
    auto const running = run_committed_config(change, core_is_wanted, wait);
    if (!running) log_error(category, "the core could not be brought back: {}", running.failure().full());
    needs_.chosen_nodes.put_in_place(wait);
    // Asked only now, since the step above may have started a core or found that none can run.
    if (needs_.manager.core_is_ready()) {
        open_mixed_port(change, wait);
        bring_up_tun(change, wait);
    }
    if (needs_.manager.misses_service()) missed_service_.trigger();
    // Asked after the port and TUN steps, because bring_up_tun can itself restart the core.
    if (watch_.may_have_restarted()) {
        needs_.proxy.outdate_script();
        needs_.chosen_nodes.look_soon();
    }
    watch_.follow_core();
    // Must follow open_mixed_port, which may have moved the port that the desktop has to use.
    auto const desktop = needs_.manager.follow_proxy_setting(wait);
    // No answer leaves the known list as it was, instead of emptying it.
    if (auto closed = watch_.find_closed_listeners(wait))
        needs_.run_state.set<&RunFacts::closed_listeners>(*std::move(closed));
    return running ? desktop : running;
}

void Reconciler::keep_chosen_mode(Change& change, Wait const& wait) {
    // After a restart, the mode found in the core may be an earlier one rather than one that
    // somebody chose, so it isn't taken over.
    if (!needs_.exiting && !watch_.may_have_restarted()) watch_.keep_chosen_mode(change, wait);
}

// The configuration

Result<> Reconciler::run_committed_config(Change& change, bool core_is_wanted, Wait const& wait) {
    auto const& manager = needs_.manager;
    // If no core is wanted, having none counts as success. check_core relies on this: it mends a
    // core but doesn't start a missing one.
    if (!manager.core_is_ready()) return core_is_wanted ? start_core(change, wait) : Result<>();
    if (manager.runs_with(TRY(needs_.generator.latest_config()))) return {};
    log_info(category, "The core does not run with the committed configuration; it is given that again");
    // An invalid outcome and a failure go different ways here: the first has a usable
    // configuration prepared and tried, the second goes to start_core, which does nothing if a
    // core is still ready.
    auto taken = needs_.updater.run_latest_config(change, wait);
    if (taken && !taken->is_valid()) {  // any more: a file that it names may be gone
        TRY(needs_.usable_runtime.prepare(change, wait));
        taken = needs_.updater.run_latest_config(change, wait);
    }
    if (!taken) return start_core(change, wait);
    needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
    return {};
}

// The committed configuration may be the very reason why no core runs.
Result<> Reconciler::start_core(Change& change, Wait const& wait) {
    if (needs_.manager.core_is_ready()) return {};
    // Keeps the background tasks from starting a core over and over with a configuration that it
    // has just hung on. As soon as the configuration differs, a start is allowed again.
    if (auto const config = needs_.generator.latest_config();
        config && needs_.manager.was_unanswering_with(*config))
        return fail("the core has just been started with this configuration, and didn't answer");
    TRY(needs_.usable_runtime.prepare(change, wait));
    return needs_.manager.start_core(wait, "one is wanted, and none runs");
}

// The mixed port

void Reconciler::open_mixed_port(Change& change, Wait const& wait) {
    auto const open = needs_.manager.check_mixed_port_is_open(wait);
    // If the wait has ended, the failed check says nothing about the port.
    if (open || wait.ended()) return;
    log_warn(category, "{}", open.failure().message());
    auto reopened = Result<>();
    // If another port is chosen, it is part of the configuration, so the whole of it goes through
    // the updater. Otherwise the number is unchanged, and a patch is enough to have the core open
    // it again.
    if (needs_.port_fallback.choose_free_mixed_port(change, wait)) {
        reopened = needs_.updater.follow_settings(change, wait);
    } else {  // it has become free
        reopened =
            needs_.manager.patch_core({{"mixed-port", needs_.config.get_effective_mixed_port()}}, wait);
    }
    // Without the commit, the new port would stay a draft that the next change meets. On failure
    // the draft is dropped for the same reason.
    if (reopened) reopened = change.commit();
    if (!reopened) {
        change.discard();
        log_error(category, "the core still has no mixed port: {}", reopened.failure().full());
    }
    needs_.port_fallback.announce_mixed_port_fallback();
    needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
}

// TUN mode

void Reconciler::bring_up_tun(Change& change, Wait const& wait) {
    using enum corelink::TunState;
    auto& run_state = needs_.run_state;
    // With the setting off, the core isn't asked at all.
    if (!value_of<&ITolmo::enable_tun_mode>(*needs_.config.settings.data()))
        return run_state.set_tun_active(false);
    auto tun = needs_.core.wait_for_tun(wait);
    // A new core is tried only if TUN could work: the run state says so, or the service has come
    // back. That second question may wait, so it is put last.
    if (tun == Missing &&
        (run_state.snapshot_run_state().view().tun_capable || needs_.manager.service_is_back(wait))) {
        // The previous device can stay busy for a minute, but it ends with its core.
        auto const restarted = needs_.manager.restart_core_inner(wait, "it has no TUN device");
        if (!restarted) {
            // A service that hangs, for example. TunWatch has this tried again.
            log_error(category, "the core could not be restarted: {}", restarted.failure().full());
            return run_state.set_tun_active(false);
        }
        tun = needs_.core.wait_for_tun(wait);
    }
    // A core that doesn't answer keeps its device.
    if (tun)
        run_state.set_tun_active(tun == Working);
    else
        silent_core_.trigger();
    // The setting stays on while the service needs attention, and also if the core gave no answer:
    // only a device known to be missing, after the restart above if there was one, turns it off.
    if (tun == Missing && !run_state.snapshot_run_state().view().service_needs_attention)
        turn_tun_off(change, wait);
}

void Reconciler::turn_tun_off(Change& change, Wait const& wait) {
    log_info(category, "TUN mode cannot work in the current run state; turning it off");
    auto clear = [](std::atomic<bool>* flag) { *flag = false; };
    // The pointer owns nothing. Its deleter clears the flag at the end of this method, whichever
    // way it is left, so that on_run_state_changed works again.
    std::unique_ptr<std::atomic<bool>, decltype(clear)> const turning_off(&is_turning_tun_off_);
    *turning_off = true;
    needs_.config.settings.draft_mut([](ITolmo& settings) { settings.enable_tun_mode = false; });
    auto const turned_off = needs_.updater.follow_settings(change, wait);
    // If the core doesn't take the setting, the draft is discarded and TUN mode stays on in the
    // settings. The notice below differs accordingly.
    if (!turned_off) {
        change.discard();
        log_error(category, "failed to turn TUN mode off: {}", turned_off.failure().full());
    } else if (auto const saved = change.commit(); !saved) {
        // The core runs without it all the same.
        needs_.config.settings.apply();
        needs_.config.runtime.apply();
        log_failure(category, saved.failure());
    }
    needs_.events.post_notice_once_loaded(
        turned_off ? NoticeStatus::TunModeAutoDisabled : NoticeStatus::TunModeAutoDisableFailed, "");
    needs_.events.announce_refresh(TolmoEvent::RefreshTolmo);
}

// Unlike turn_tun_off, this gives no core anything: it only changes the setting, so that what is
// built next has no TUN mode.
void Reconciler::drop_impossible_tun(Change const& change) {
    auto& config = needs_.config;
    if (!value_of<&ITolmo::enable_tun_mode>(*config.settings.data()) ||
        !needs_.run_state.snapshot_run_state().tun_cannot_work())
        return;
    log_info(category, "TUN mode cannot work without the service; turning it off");
    // It is off in memory even if the file can't be saved: a full disk must not cost the core.
    auto const off =
        config.change_settings(change, [](ITolmo& settings) { settings.enable_tun_mode = false; });
    if (!off) log_failure(category, off.failure());
    needs_.events.post_notice_once_loaded(NoticeStatus::TunModeAutoDisabled, "");
    needs_.events.announce_refresh(TolmoEvent::RefreshTolmo);
}

bool Reconciler::tun_must_be_turned_off() const {
    auto const state = needs_.run_state.snapshot_run_state();
    // Without a running core the answer is no, whatever the settings say.
    return state.mode != RunningMode::NotRunning && state.tun_cannot_work() &&
           value_of<&ITolmo::enable_tun_mode>(*needs_.config.settings.data());
}

// In the background

void Reconciler::await_silent_core(Wait const& wait) {
    // Each round takes up to two seconds: one for the answer and one of sleep. The loop also ends
    // when the core is no longer ready; the reconcile that follows then starts none.
    while (needs_.manager.core_is_ready() && !needs_.core.get_settings(Wait(wait, 1s)))
        if (!sleep_for(1s, wait)) return;
    reconcile_next(false, wait);
}

// As a change would: a core that answers after all goes on.
void Reconciler::replace_hanging_core(Wait const& wait) {
    auto change = needs_.config.begin_change(wait);
    if (!change || needs_.exiting || !needs_.manager.core_is_ready()) return;
    // If this fails, reconcile below still gets its turn and starts a core if none is ready.
    if (auto const applied = needs_.manager.apply_config_to_core(wait); !applied)
        log_error(category, "the hanging core could not be replaced: {}", applied.failure().full());
    (void)reconcile(*change, true, wait).ok();  // logs
}

void Reconciler::await_missed_service(Wait const& wait) {
    while (needs_.manager.misses_service() && sleep_for(5s, wait)) {
        if (!needs_.manager.missed_service_has_come(wait)) continue;
        // Held until the reconcile has returned, so that the run state tells of a start for as
        // long as it lasts.
        auto const start = needs_.run_state.begin_start();
        return reconcile_next(true, wait);
    }
}

void Reconciler::start_replacement(Wait const& wait) {
    // Takes over the start that replace_lost_core has announced, and holds it to the end of this
    // method.
    auto const start = take_replacement();
    // A service that has only just started may be late with its answer. One that runs another owner's core won't give it up,
    // and the start below says so.
    auto free = Result<>();
    bool is_taken = false;
    // Up to five attempts, a second apart. They end early if another owner has the core, if the
    // service allows a handoff, or if a core is ready after all. No change is held meanwhile, so
    // others can go on.
    retry_until_done({.attempts = 5, .delay = 1s}, wait, [&] {
        is_taken = !needs_.manager.check_no_other_owner_has_core(wait);
        if (!is_taken) free = needs_.manager.check_sidecar_handoff_allowed(wait);
        return is_taken || free.ok() || needs_.manager.core_is_ready();
    });
    auto change = needs_.config.begin_change(wait);
    if (!change) return;
    // A service that answers again may still run our core, and a start replaces that.
    if (!is_taken && !free && !needs_.manager.core_is_ready()) {
        needs_.manager.note_silent_service(wait);
        if (needs_.manager.misses_service()) {
            log_info(category, "The lost core is not replaced: {}", free.failure().full());
            return missed_service_.trigger();
        }
    }
    (void)reconcile(*change, true, wait).ok();  // logs
}

void Reconciler::check_core(Wait const& wait) {
    // Both flags are cleared before the look, not after it: a request that comes in meanwhile sets
    // its flag again and triggers another run instead of being lost.
    bool const looks = looks_at_core_.exchange(false);
    if (looks) {
        needs_.owner_watch.check_service(wait);
        (void)needs_.manager.service_is_back(Wait(wait, 2s));
    }
    bool const keeps_mode = keeps_mode_.exchange(false);
    auto const must_mend = [&] {
        return tun_must_be_turned_off() ||
               (looks && (watch_.has_port_again(wait) || watch_.core_has_changed(keeps_mode, wait) ||
                          listeners_have_changed(wait)));
    };
    if (!must_mend()) return;
    auto change = needs_.config.begin_change(wait);
    // Asked again, since the change that was waited for may have mended everything.
    if (!change || !must_mend()) return;
    if (keeps_mode || !watch_.may_have_restarted()) watch_.keep_chosen_mode(*change, wait);
    (void)reconcile(*change, false, wait).ok();  // logs
}

bool Reconciler::listeners_have_changed(Wait const& wait) {
    auto const closed = watch_.find_closed_listeners(wait);
    // No answer counts as unchanged. Otherwise the core would be reconciled whenever it is slow.
    return closed && *closed != needs_.run_state.snapshot_run_state().closed_listeners;
}

void Reconciler::replace_lost_core() {
    if (needs_.exiting) return;
    // A start is announced only if no core is ready. If one is already pending, that is kept, and
    // the new one ends with this method, after the lock has been released.
    auto start = needs_.manager.core_is_ready() ? RunState::Start() : needs_.run_state.begin_start();
    {
        std::lock_guard guard(replacement_mutex_);
        if (!replacement_) replacement_.swap(start);
    }
    lost_core_.trigger();
}

RunState::Start Reconciler::take_replacement() {
    std::lock_guard guard(replacement_mutex_);
    return std::move(replacement_);
}

void Reconciler::check_soon() {
    // Set before the trigger, or check_core could run without seeing it. look_at_core sets its own
    // flag first for the same reason.
    keeps_mode_ = true;
    look_at_core();
    needs_.chosen_nodes.look_soon();
}

void Reconciler::look_at_core() {
    if (needs_.exiting) return;
    looks_at_core_ = true;
    check_.trigger();
}

// Switching TUN mode off publishes the run state, which calls this again. Without the flag, a switch that fails would be
// tried again for ever.
void Reconciler::on_run_state_changed() {
    if (!is_turning_tun_off_) check_.trigger();
}

}  // namespace tolmo
