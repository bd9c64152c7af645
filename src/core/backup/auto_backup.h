// Local backups that the program makes by itself: on a schedule, and after the global merge document or script
// was saved. At most one is made in a minute, and the twenty newest are kept.
//
//     auto_backup.update_settings(AutoBackupSettings::from(*config.settings.data()));
//     auto_backup.request_backup(AutoBackupReason::GlobalMerge);
//
// Neither call waits. The interval goes on over starts: it counts from the newest automatic backup that is there, or
// from the moment at which the schedule was switched on. What is overdue is made a few minutes after the start.
#pragma once

#include "brask-tolmo-task/scheduled_task.h"
#include "data/enumeration.h"

namespace tolmo {

class Config;
struct ITolmo;

struct AutoBackupSettings {
    std::uint64_t interval_hours = 24;  // 1 to 168
    bool schedule_enabled = false;
    bool on_change = true;

    static AutoBackupSettings from(ITolmo const& settings);
    bool operator==(AutoBackupSettings const&) const = default;
};

enum class AutoBackupReason : std::uint8_t { Scheduled, GlobalMerge, GlobalScript };
constexpr auto words(AutoBackupReason) { return words_as_named<AutoBackupReason>(); }

// Decides when to run; see ScheduledTask.
class AutoBackupPolicy {
public:
    struct Requests {
        // Both say whether they have changed anything.
        bool add(AutoBackupSettings const& new_settings);
        bool add(AutoBackupReason reason);

        std::optional<AutoBackupSettings> settings;
        // Requests count under the settings that held when they were made.
        std::optional<AutoBackupReason> before_settings, after_settings;
        bool schedule_changed = false;  // by settings that later ones have replaced
        Duration waited{};              // the part of the interval that had passed before this start
        bool drop_requests = false;
    };
    using Argument = AutoBackupReason;
    using Outcome = Result<Instant>;  // when the archive was stored

    void absorb(Requests const& requests, Instant now);
    ScheduleStep<AutoBackupReason> next_step(Instant now);
    void after_run(AutoBackupReason reason, std::optional<Outcome> const& outcome, Instant now);

private:
    void restart_schedule(Instant now);

    AutoBackupSettings settings_;
    Instant deadline_ = Instant::max();
    std::optional<Instant> last_success_;
    std::optional<AutoBackupReason> pending_;
};

class AutoBackupManager {
public:
    explicit AutoBackupManager(Config& config);

    // For the settings that the program starts with.
    void resume_schedule(AutoBackupSettings const& settings);
    // For changed ones. Both are called within a change.
    void update_settings(AutoBackupSettings const& settings);
    void request_backup(AutoBackupReason reason);

private:
    AutoBackupSettings settings_;
    ScheduledTask<AutoBackupPolicy> scheduler_;
};

}  // namespace tolmo
