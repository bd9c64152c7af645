/*
 * Updates each profile at its own interval. The profile list becomes a table of intervals and
 * first delays, which is merged into the live entries, each with a countdown. A countdown that
 * ends marks its entry as in flight and starts a task, whose end stores the result and starts the
 * next countdown. The entries are shared by callers, timers and tasks under the table's mutex,
 * which is not held while an update runs. No countdown runs before init(), and none starts an
 * update after stop().
 */
#include "core/profile_timer.h"

#include "base/mask.h"
#include "base/saturated.h"
#include "base/unix_time.h"
#include "brask-tolmo-faults/fault.h"
#include "brask-tolmo-logging/log.h"
#include "config/config.h"
#include "core/download.h"
#include "core/notify/page_events.h"
#include "tracing-marlow/span.h"

namespace tolmo {

namespace {

using namespace std::chrono_literals;

constexpr auto category = LogCategory::Timer;

// Seconds until the first update. With 60 minutes, updated at 1000 and now at 2000, 3600 - 1000
// leaves 2600; once 3600 seconds or more have passed, it is 0. A profile without a time waits a
// full interval. A time of 0 or ahead of now means at once at the start, and a full interval on a
// later refresh.
std::uint64_t first_delay(std::uint64_t minutes, std::optional<std::uint64_t> updated, std::uint64_t now,
                          bool initial) {
    // An interval too long for 64 bits in seconds becomes the largest value instead of wrapping to
    // a short one.
    auto const interval = minutes > UINT64_MAX / 60 ? UINT64_MAX : minutes * 60;
    if (!updated) return interval;
    // A time ahead of now comes from a clock that was wrong.
    if (*updated == 0 || *updated > now) return initial ? 0 : interval;
    auto const elapsed = now - *updated;
    return interval - std::min(elapsed, interval);
}

// As a network's login page has one in place of the server's.
bool has_met_untrusted_certificate(Failure const& failure) {
    auto const fault = fault_of(failure);
    return fault && fault->kind == FaultKind::CertificateUntrusted;
}

}  // namespace

std::map<std::string, TimerRow> build_timer_table(IProfiles const& profiles, std::uint64_t now,
                                                  bool initial) {
    std::map<std::string, TimerRow> rows;
    if (!profiles.items) return rows;
    for (auto const& item : *profiles.items) {
        if (!item.uid || !item.option || item.option->allow_auto_update == false) continue;
        // An interval of 0, or none, gives no row. So the interval in a row is never 0, and
        // apply_timer_table() can take 0 as the sign of an entry it has just made.
        if (auto const minutes = item.option->update_interval.value_or(0))
            rows[item.uid->str()] = {minutes, first_delay(minutes, item.updated, now, initial)};
    }
    return rows;
}

void ProfileTimer::init() {
    std::lock_guard guard(table_->mutex);
    if (std::exchange(table_->is_initialised, true)) return;
    // An earlier refresh() may have stored intervals without countdowns. If they stayed,
    // apply_timer_table() would find them unchanged and never start their timers.
    table_->entries.clear();
    apply_timer_table(build_timer_table(*needs_.config.profiles.data(), unix_time(), true));
    log_info(category, "Timer initialization completed");
}

void ProfileTimer::refresh() {
    // The list is read under the mutex, or an older one could be applied after a newer one.
    std::lock_guard guard(table_->mutex);
    auto const rows = build_timer_table(*needs_.config.profiles.data(), unix_time(), false);
    if (table_->is_initialised) return apply_timer_table(rows);
    table_->entries.clear();
    // Before init() the intervals are stored for next_update_time() alone, and no countdown
    // starts.
    for (auto const& [uid, row] : rows) table_->entries[uid].interval_minutes = row.interval_minutes;
}

void ProfileTimer::on_updated(std::string const& uid) {
    // Comes before the lock, because refresh() takes the same mutex itself.
    refresh();
    std::lock_guard guard(table_->mutex);
    auto const found = table_->entries.find(uid);
    // An update in flight starts the next countdown itself when it finishes.
    if (found == table_->entries.end() || found->second.in_flight || !table_->is_initialised) return;
    auto& entry = found->second;
    entry.has_failed = false;
    entry.unanswered_pause = entry.untrusted_pause = {};
    // refresh() leaves a countdown alone if the interval is the same, so it is restarted here. A
    // 60-minute profile that is updated 50 minutes into its countdown is next due in 60 minutes,
    // not in 10.
    schedule_timer_task(uid, entry, saturated<std::chrono::minutes>(entry.interval_minutes));
}

std::vector<std::string> ProfileTimer::failed_updates() const {
    std::lock_guard guard(table_->mutex);
    std::vector<std::string> uids;
    for (auto const& [uid, entry] : table_->entries)
        if (entry.has_failed) uids.push_back(uid);
    return uids;
}

std::optional<std::int64_t> ProfileTimer::next_update_time(std::string const& uid) const {
    std::lock_guard guard(table_->mutex);
    auto const entry = table_->entries.find(uid);
    if (entry == table_->entries.end() || entry->second.retired) return std::nullopt;
    // After a failure the time of the last update says nothing about the retry, so the countdown
    // itself is used. A started second counts as a whole one, and a time that has passed gives
    // now.
    if (entry->second.has_failed) {
        auto const left = std::chrono::ceil<std::chrono::seconds>(entry->second.due - Clock::now());
        return unix_time() + std::max<std::int64_t>(left.count(), 0);
    }
    auto const profiles = needs_.config.profiles.latest();
    auto const item = profiles->get_item(uid);
    auto const updated = item ? (*item)->updated.value_or(0) : 0;
    std::int64_t interval = 0, next = 0;
    // An update at 1000 with 60 minutes gives 4600. Without a last update, or if the sum doesn't
    // fit, there is no time to show.
    if (updated == 0 || __builtin_mul_overflow(entry->second.interval_minutes, 60, &interval) ||
        __builtin_add_overflow(updated, interval, &next))
        return std::nullopt;
    return next;
}

void ProfileTimer::stop() {
    {
        std::lock_guard guard(table_->mutex);
        // Set before the tasks are stopped, so that a timer which ends meanwhile starts no new
        // one. The mutex is released in between, because a task that is just finishing needs it in
        // finish_timer_task().
        table_->is_stopped = true;
    }
    tasks_.stop();
}

// The caller holds the mutex. An entry whose interval is unchanged keeps its countdown, so
// frequent refreshes don't postpone an update.
void ProfileTimer::apply_timer_table(std::map<std::string, TimerRow> const& rows) {
    auto& entries = table_->entries;
    for (auto next = entries.begin(); next != entries.end();) {
        // The iterator moves on before the entry may be erased, which would invalidate it.
        auto const at = next++;
        auto& [uid, entry] = *at;
        // Set anew each time, so a profile that returns while its update is in flight is kept
        // after all.
        entry.retired = !rows.contains(uid);
        if (!entry.retired) continue;
        // finish_timer_task() looks the entry up with at(), so it must outlast the update.
        if (entry.in_flight) {
            log_debug(category, "Retiring timer task once its in-flight update reports back: uid={}", uid);
        } else {
            log_debug(category, "Removed timer task for uid={}", uid);
            entries.erase(at);
        }
    }
    for (auto const& [uid, row] : rows) {
        auto& entry = entries[uid];
        auto const before = std::exchange(entry.interval_minutes, row.interval_minutes);
        if (before == row.interval_minutes) continue;
        // During an update only the new interval is stored; the countdown after the update uses
        // it.
        if (!entry.in_flight)
            schedule_timer_task(uid, entry, saturated<std::chrono::seconds>(row.delay_seconds));
        if (before == 0)
            log_debug(category, "Added timer task: uid={}, interval={}min, first fire in {}s", uid,
                      row.interval_minutes, row.delay_seconds);
        else
            log_debug(category, "Updated timer task interval: uid={}, interval={}min, next fire in {}s", uid,
                      row.interval_minutes, row.delay_seconds);
    }
}

void ProfileTimer::schedule_timer_task(std::string const& uid, Entry& entry, Duration delay) {
    entry.due = later(Clock::now(), delay);
    // After stop() the callback touches only its own copy of the table pointer and leaves `this`
    // alone.
    entry.timer = Timer(entry.due, [this, table = table_, uid] {
        std::lock_guard guard(table->mutex);
        if (!table->is_stopped) start_timer_task(uid);
    });
}

void ProfileTimer::start_timer_task(std::string const& uid) {
    auto const found = table_->entries.find(uid);
    // The callback of a timer that has just been replaced may still arrive.
    if (found == table_->entries.end() || found->second.in_flight || found->second.due > Clock::now()) return;
    // Set under the caller's lock before the task starts, so that no second update of the same
    // profile can begin.
    found->second.in_flight = true;
    log_debug(category, "Starting timer task: uid={}", uid);
    tasks_.run([this, uid](Wait const& wait) {
        finish_timer_task(uid, run_timer_task(uid, wait));
        // Last, so that the next countdown is running by the time the page gets the event.
        needs_.events.emit_tolmo_event<&TolmoEventPayloads::profile_completed>({std::string(uid)});
    });
}

Result<> ProfileTimer::run_timer_task(std::string const& uid, Wait const& wait) const {
    // Waits at most 5 seconds, looking every 200 ms, and then updates even if the flag is still
    // unset.
    for (Wait const soon(wait, 5s); !needs_.resolve_done && !soon.ended(); sleep_for(200ms, soon))
        log_debug(category, "Waiting for resolve to be done...");

    Span span("async_task");
    span.record("uid", uid);
    log_debug(category, "Running timer task for profile: {}", uid);
    needs_.events.emit_tolmo_event<&TolmoEventPayloads::profile_started>({std::string(uid)});
    // This failure stands if the update ends without returning a result, so the caller schedules
    // the next try as after other failures.
    Result<> updated = fail("Profile update worker panicked");
    bool const has_returned = run_contained([&] { updated = needs_.update(uid, wait); });
    if (!has_returned)
        log_error(category, "{}", updated.failure().message());
    else if (!updated)
        log_error(category, "Failed to update profile uid {}: {}", uid,
                  mask_urls_in_text(updated.failure().full()));
    else
        log_debug(category, "timer task completed for uid: {}", uid);
    return updated;
}

void ProfileTimer::finish_timer_task(std::string const& uid, Result<> const& updated) {
    std::lock_guard guard(table_->mutex);
    // The entry is still there, since those in flight are retired but not erased.
    auto& entry = table_->entries.at(uid);
    entry.in_flight = false;
    entry.has_failed = !updated;
    auto const interval = saturated<std::chrono::minutes>(entry.interval_minutes);
    // The full interval applies after a success and after failures other than the two below, and
    // both pauses start over. The two exceptions are retried sooner, with pauses that are kept in
    // the entry from one failure to the next.
    auto pause = interval;
    if (!updated && updated.failure().find<ServerNotReached>())
        pause = entry.unanswered_pause = pause_without_answer(entry.unanswered_pause);
    else if (!updated && has_met_untrusted_certificate(updated.failure()))
        pause = entry.untrusted_pause = std::clamp<Duration>(2 * entry.untrusted_pause, 1min, interval);
    else
        entry.unanswered_pause = entry.untrusted_pause = {};
    // The pause after a missing answer is worked out without the interval, so it is capped here.
    if (!entry.retired) return schedule_timer_task(uid, entry, std::min(pause, interval));
    table_->entries.erase(uid);
    log_debug(category, "Dropped retired timer task now that its update finished: uid={}", uid);
}

}  // namespace tolmo
