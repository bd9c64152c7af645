/*
 * Drives AutoBackupPolicy with made-up times, without threads or files. pass_at() plays one pass
 * of the scheduler: it gathers the requests, has them absorbed, asks for the next step and reports
 * a run as done at that same moment. The policy keeps its state from one pass to the next, so the
 * order of the lines in a test matters.
 */
#include "core/backup/auto_backup.h"

#include <gmock/gmock.h>

namespace tolmo {
namespace {

using namespace std::chrono_literals;
using enum AutoBackupReason;

struct AutoBackupPolicyTest : testing::Test {
    // One pass of the scheduler with these requests; a run succeeds at once.
    std::optional<AutoBackupReason> pass_at(Duration time, auto... added) {
        AutoBackupPolicy::Requests requests;
        (requests.add(added), ...);
        auto const now = Instant() + time;
        policy.absorb(requests, now);
        auto step = policy.next_step(now);
        if (step.run_now) policy.after_run(*step.run_now, now, now);
        return step.run_now;
    }
    AutoBackupPolicy policy;
};

TEST_F(AutoBackupPolicyTest, OnlyAChangedScheduleMovesTheDeadline) {
    EXPECT_EQ(pass_at(0h, AutoBackupSettings{2, true, true}), std::nullopt);
    // Only on_change differs, so the deadline stays at 2h.
    EXPECT_EQ(pass_at(1h, AutoBackupSettings{2, true, false}), std::nullopt);
    EXPECT_EQ(pass_at(2h), Scheduled);
    // Off and on again within one pass moves the deadline from 4h to 5h.
    EXPECT_EQ(pass_at(3h, AutoBackupSettings{2, false, true}, AutoBackupSettings{2, true, true}),
              std::nullopt);
    EXPECT_EQ(pass_at(4h), std::nullopt);
    EXPECT_EQ(pass_at(5h), Scheduled);
    EXPECT_EQ(pass_at(100h, AutoBackupSettings{2, false, true}), std::nullopt);
}

TEST_F(AutoBackupPolicyTest, TheIntervalGoesOnOverStarts) {
    // With 24 hours as the interval, 20 waited leave 4; a minute left, or an overdue backup,
    // becomes five minutes.
    for (auto const& [waited, due] : std::initializer_list<std::pair<Duration, Duration>>{
             {20h, 4h}, {23h + 59min, 5min}, {9000h, 5min}}) {
        AutoBackupPolicy::Requests start;
        start.waited = waited;
        start.add(AutoBackupSettings{24, true, true});
        policy = {};
        policy.absorb(start, Instant());
        EXPECT_EQ(policy.next_step(Instant()).look_again, Instant() + due);
    }
}

TEST_F(AutoBackupPolicyTest, MakesOneBackupInAMinute) {
    pass_at(0h, AutoBackupSettings{1, true, true});
    EXPECT_EQ(pass_at(1h - 30s, GlobalScript, GlobalMerge), GlobalScript);
    EXPECT_EQ(pass_at(1h - 20s, GlobalMerge), std::nullopt);
    // The deadline falls 30 seconds after the last backup, so it moves on to 2h without a run.
    EXPECT_EQ(pass_at(1h), std::nullopt);
    EXPECT_EQ(pass_at(1h + 5min), std::nullopt);
    EXPECT_EQ(pass_at(2h), Scheduled);
}

TEST_F(AutoBackupPolicyTest, ARequestCountsUnderTheSettingsOfItsMoment) {
    AutoBackupSettings const on, off{.on_change = false};
    EXPECT_EQ(pass_at(0h, GlobalMerge, off, GlobalScript, on), std::nullopt);
    EXPECT_EQ(pass_at(1h, off), std::nullopt);
    // GlobalMerge comes while the policy still holds the settings from 1h, which are off, and is
    // dropped.
    EXPECT_EQ(pass_at(2h, GlobalMerge, on, GlobalScript), GlobalScript);
}

}  // namespace
}  // namespace tolmo
