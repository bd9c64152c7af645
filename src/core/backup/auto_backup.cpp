/*
 * Makes local backups on a schedule or on request and deletes the oldest automatic ones.
 * AutoBackupManager turns its calls into Requests for the scheduled task; the policy absorbs them,
 * picks the next step, and hears in after_run() how run_auto_backup() ended. The policy keeps its
 * deadline in memory only. What outlasts the program are file times, those of the archives and of
 * an empty mark file, from which resume_schedule() works out how much of the interval has already
 * passed.
 */
#include "core/backup/auto_backup.h"

#include <algorithm>
#include <ranges>

#include "base/files.h"
#include "base/folder.h"
#include "brask-tolmo-logging/log.h"
#include "config/tolmo.h"
#include "core/backup/archive.h"
#include "utils/home_entries.h"

namespace tolmo {

namespace {

constexpr std::size_t archives_kept = 20;
constexpr std::chrono::seconds min_interval{60};
constexpr std::chrono::minutes after_start{5};
constexpr std::string_view auto_mark = "-auto-";

// The interval matters only while the schedule is on: going from 24 to 12 hours with it off in
// both is no difference.
bool schedules_differ(AutoBackupSettings const& a, AutoBackupSettings const& b) {
    return a.schedule_enabled != b.schedule_enabled ||
           (a.schedule_enabled && a.interval_hours != b.interval_hours);
}

std::string auto_backup_file_name(std::string name, AutoBackupReason reason) {
    constexpr std::string_view tags[] = {"scheduled", "merge", "script"};
    // The mark goes before the last dot: "linux-backup-2025-03-01_14-05-09.zip" becomes
    // "linux-backup-2025-03-01_14-05-09-auto-merge.zip". Without a dot, rfind() gives npos, which
    // min() turns into the end of the name. The tags must stay in the order of AutoBackupReason.
    return name.insert(std::min(name.rfind('.'), name.size()),
                       fmt::format("{}{}", auto_mark, tags[std::to_underlying(reason)]));
}

struct Archive {
    std::filesystem::path file;
    std::int64_t written;  // in nanoseconds since 1970
};

Result<std::vector<Archive>> auto_backups() {
    std::vector<Archive> archives;
    // Automatic archives are known by the mark in their name alone, so a backup without it is
    // neither pruned nor counted for the schedule.
    for (auto const& file : TRY(list_folder(TRY(local_backup_dir()))))
        if (std::error_code unknown;
            file.filename().string().contains(auto_mark) && is_regular_file(file, unknown))
            archives.push_back({file, stamp_of(file).value_or({}).changed});
    return archives;
}

// The new one stays even if the clock is behind.
void prune_auto_backups(std::string_view just_made) {
    auto archives = auto_backups();
    if (!archives)
        return log_warn(LogCategory::Backup, "Failed to read backup directory: {}",
                        archives.failure().full());
    // With the new archive taken out, 19 others may stay beside it: of 25 in all, 24 are left here
    // and the 5 oldest go.
    std::erase_if(*archives, [&](Archive const& archive) { return archive.file.filename() == just_made; });
    std::ranges::stable_sort(*archives, std::greater(), &Archive::written);
    for (auto const& old : *archives | std::views::drop(archives_kept - 1))
        if (auto removed = remove_file_if_exists(old.file); !removed)
            log_warn(LogCategory::Backup, "Failed to remove auto backup {}: {}", shown(old.file),
                     removed.failure().full());
}

// Its time is when the schedule was switched on.
Result<> mark_schedule() {
    return save_file_atomically(TRY(home_path(HomeEntry::BackupSchedule)), "", {.lasting = false});
}

// The later of the mark and the newest archive counts: a mark of 30 hours ago and an archive of 5
// hours ago give 5 hours. Zero means that neither gave a usable time, so the interval starts in
// full.
Duration time_since_last_backup() {
    auto const mark = home_path(HomeEntry::BackupSchedule);
    if (!mark) return {};
    std::chrono::nanoseconds const now = std::chrono::system_clock::now().time_since_epoch();
    // Times ahead of now come from a clock that was wrong, and would put off every backup until then.
    auto const marked = stamp_of(*mark);
    bool const is_usable = marked && marked->changed <= now.count();
    if (!is_usable) (void)mark_schedule().ok();
    std::int64_t last = is_usable ? marked->changed : 0;
    for (auto const& archive : auto_backups().value_or({}))
        if (archive.written <= now.count()) last = std::max(last, archive.written);
    if (last == 0) return {};
    return std::chrono::duration_cast<Duration>(now - std::chrono::nanoseconds(last));
}

Result<Instant> run_auto_backup(Config& config, AutoBackupReason reason, Wait const& wait) {
    auto name = TRY(store_local_backup(
        config, [&](std::string plain) { return auto_backup_file_name(plain, reason); }, wait));
    // Taken before the pruning, so that the minute's pause counts from when the archive was in
    // place.
    auto const stored = Clock::now();
    prune_auto_backups(name);
    log_info(LogCategory::Backup, "Auto backup created ({}): {}", text_of(reason), name);
    return stored;
}

}  // namespace

AutoBackupSettings AutoBackupSettings::from(ITolmo const& settings) {
    // Values out of range are moved to the nearest bound: 0 becomes 1 and 500 becomes 168.
    return {std::clamp<std::uint64_t>(value_of<&ITolmo::auto_backup_interval_hours>(settings), 1, 168),
            value_of<&ITolmo::enable_auto_backup_schedule>(settings),
            value_of<&ITolmo::auto_backup_on_change>(settings)};
}

bool AutoBackupPolicy::Requests::add(AutoBackupSettings const& new_settings) {
    if (settings == new_settings) return false;
    // Stays set when later settings undo the change. Off and on again in one batch would otherwise
    // look like no change to absorb().
    if (settings && schedules_differ(*settings, new_settings)) schedule_changed = true;
    settings = new_settings;
    if (!new_settings.on_change) {
        before_settings = after_settings = std::nullopt;
        drop_requests = true;
    }
    return true;
}

bool AutoBackupPolicy::Requests::add(AutoBackupReason reason) {
    // Before new settings arrive in this batch, only the policy knows which ones hold, so absorb()
    // judges such a request. The first request in a slot stays, as one backup serves them all.
    auto& slot = settings ? after_settings : before_settings;
    if (slot || (settings && !settings->on_change)) return false;
    slot = reason;
    return true;
}

void AutoBackupPolicy::absorb(Requests const& requests, Instant now) {
    if (requests.drop_requests) pending_.reset();
    // settings_ still holds the old values here, under which these requests were made, so this
    // must come before the exchange below.
    if (!pending_ && settings_.on_change) pending_ = requests.before_settings;
    if (!pending_) pending_ = requests.after_settings;
    if (requests.settings) {
        auto const old = std::exchange(settings_, *requests.settings);
        if (requests.schedule_changed || schedules_differ(old, settings_)) restart_schedule(now);
        // Of 24 hours with 20 waited, 4 are left. With 23 hours and 59 minutes waited, one minute
        // would be left, which is raised to five. The subtraction relies on the deadline having
        // just been set by restart_schedule().
        if (requests.waited > Duration() && settings_.schedule_enabled)
            deadline_ = std::max(now + after_start, deadline_ - requests.waited);
    }
    if (!settings_.on_change) pending_.reset();
}

ScheduleStep<AutoBackupReason> AutoBackupPolicy::next_step(Instant now) {
    bool const is_recent = last_success_ && now < *last_success_ + min_interval;
    if (now >= deadline_) {
        if (!is_recent) return {.run_now = AutoBackupReason::Scheduled};
        // A backup less than a minute old serves as the scheduled one, so the interval starts
        // again without a run.
        restart_schedule(now);
    }
    // The request is taken even if the last backup is recent: it is then dropped, not put off.
    auto const reason = std::exchange(pending_, std::nullopt);
    return {.run_now = is_recent ? std::nullopt : reason, .look_again = deadline_};
}

void AutoBackupPolicy::after_run(AutoBackupReason reason, std::optional<Outcome> const& outcome,
                                 Instant now) {
    // The interval starts again after a failure too, so a failed scheduled run is next tried a
    // whole interval later.
    if (reason == AutoBackupReason::Scheduled) restart_schedule(now);
    if (!outcome)
        log_error(LogCategory::Backup, "Auto backup panicked ({})", text_of(reason));
    else if (!*outcome)
        log_warn(LogCategory::Backup, "Auto backup failed ({}): {}", text_of(reason),
                 outcome->failure().full());
    else
        last_success_ = **outcome;
}

void AutoBackupPolicy::restart_schedule(Instant now) {
    // Instant::max() stands for no schedule, as no present time reaches it.
    deadline_ =
        settings_.schedule_enabled ? now + std::chrono::hours(settings_.interval_hours) : Instant::max();
}

// The task holds config by reference, so the Config must outlive this manager.
AutoBackupManager::AutoBackupManager(Config& config)
    : scheduler_("auto_backup_scheduler", {}, std::bind_front(run_auto_backup, std::ref(config))) {}

void AutoBackupManager::resume_schedule(AutoBackupSettings const& settings) {
    settings_ = settings;
    auto const waited = settings.schedule_enabled ? time_since_last_backup() : Duration();
    scheduler_.request([&](AutoBackupPolicy::Requests& requests) {
        requests.waited = waited;
        return requests.add(settings);
    });
}

void AutoBackupManager::update_settings(AutoBackupSettings const& settings) {
    // Without the mark, the interval would only begin anew with the next start.
    if (settings.schedule_enabled && schedules_differ(settings_, settings)) (void)mark_schedule().ok();
    settings_ = settings;
    scheduler_.request([&](AutoBackupPolicy::Requests& requests) { return requests.add(settings); });
}

void AutoBackupManager::request_backup(AutoBackupReason reason) {
    scheduler_.request([&](AutoBackupPolicy::Requests& requests) { return requests.add(reason); });
}

}  // namespace tolmo
