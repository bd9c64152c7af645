#include "core/profile_timer.h"

#include <gmock/gmock.h>

#include "brask-tolmo-faults/fault.h"
#include "config/config.h"
#include "core/notify/page_events.h"
#include "tests/support/eventually.h"
#include "tests/support/recording_shell.h"
#include "tests/support/temporary_home.h"

namespace tolmo {
namespace {

using namespace std::chrono_literals;

TEST(TimerTable, CountsFromTheLastUpdate) {
    constexpr std::uint64_t now = 1'000'000;
    struct Case {
        std::optional<std::uint64_t> minutes, updated;
        bool initial;
        std::optional<std::uint64_t> delay;
    };
    for (auto [minutes, updated, initial, delay] : std::vector<Case>{
             {120, now - 1800, true, 5400},
             {120, now - 7201, false, 0},
             {120, now + 1, true, 0},  // the clock was wrong
             {120, UINT64_MAX, false, 7200},
             {120, {}, true, 7200},
             {120, 0, true, 0},
             {120, 0, false, 7200},
             {UINT64_MAX / 60 + 1, now, true, UINT64_MAX},
             {0, now, true, {}},
             {{}, now, true, {}},
         }) {
        IProfiles profiles;
        profiles.push_item(
            {.uid = "R1", .updated = updated, .option = PrfOption{.update_interval = minutes}});
        profiles.push_item(
            {.uid = "R2", .option = PrfOption{.update_interval = 1, .allow_auto_update = false}});
        std::map<std::string, TimerRow> expected;
        if (delay) expected["R1"] = {*minutes, *delay};
        EXPECT_EQ(build_timer_table(profiles, now, initial), expected) << testing::PrintToString(updated);
    }
}

class ProfileTimerTest : public testing::Test {
protected:
    void set_interval(std::optional<std::uint64_t> minutes, std::optional<std::uint64_t> updated = {}) {
        IProfiles profiles;
        profiles.push_item(
            {.uid = "R1", .updated = updated, .option = PrfOption{.update_interval = minutes}});
        config.profiles.replace_draft(profiles);
        config.profiles.apply();
        timer.refresh();
    }

    auto count_events(std::string_view name) {
        std::lock_guard guard(shell.mutex);
        return std::ranges::count_if(shell.events, [&](auto const& event) { return event.contains(name); });
    }
    // Moves the clock, and expects that many updates in all to have begun by then.
    void pass(Duration time, int expected) {
        Clock::pass(time);
        EXPECT_TRUE(eventually([&] { return count_events("profile-update-started") >= expected; }));
        std::this_thread::sleep_for(50ms);  // for one that shouldn't come
        EXPECT_EQ(count_events("profile-update-started"), expected);
    }
    void finish(int count) {
        may_finish.release();
        EXPECT_TRUE(eventually([&] { return count_events("profile-update-completed") == count; }));
    }

    TemporaryHome home;
    RecordingShell shell;
    std::atomic<bool> exiting = false, resolve_done = true;
    ThreadPool pool{"test"};
    PageEvents events{shell, exiting, pool};
    Config config{[](std::string_view, Failure const&) {}};
    std::counting_semaphore<> may_finish{0};
    Failure failure = fail("the server is down");
    ProfileTimer timer{
        {config, events, pool, resolve_done, [this](std::string const&, Wait const& wait) -> Result<> {
             while (!may_finish.try_acquire_for(10ms) && !wait.ended()) {
             }
             return failure;
         }}};
};

TEST_F(ProfileTimerTest, KeepsACountdownUntilItsIntervalChanges) {
    set_interval(60);
    pass(2h, 0);
    timer.init();
    pass(40min, 0);
    set_interval(60);
    timer.init();
    pass(21min, 1);
    pass(5h, 1);
    finish(1);
    pass(50min, 1);
    set_interval(30);
    pass(20min, 1);
    pass(11min, 2);
    finish(2);
    set_interval({});
    pass(5h, 2);
}

TEST_F(ProfileTimerTest, FollowsChangesDuringAnUpdateOnceItHasEnded) {
    set_interval(60, 1);
    timer.init();
    pass(0s, 1);
    set_interval({}, 1);
    EXPECT_EQ(timer.next_update_time("R1"), std::nullopt);
    set_interval(10, 1);
    EXPECT_EQ(timer.next_update_time("R1"), 601);
    pass(1h, 1);
    finish(1);
    pass(11min, 2);
    set_interval({});
    finish(2);
    pass(5h, 2);
}

TEST_F(ProfileTimerTest, TriesAgainWithinMinutesIfNoServerWasReached) {
    failure = ServerNotReached{"no network"};
    set_interval(60, 1);
    timer.init();
    pass(0s, 1);
    finish(1);
    EXPECT_THAT(timer.failed_updates(), testing::ElementsAre("R1"));
    EXPECT_GE(timer.next_update_time("R1"), std::time(nullptr)) << "not an hour after the last success";
    pass(50s, 1);
    pass(11s, 2);
    finish(2);
    pass(61s, 2);
    pass(1min, 3);
    failure = fail("404");
    finish(3);
    pass(50min, 3);
    timer.on_updated("R1");
    EXPECT_THAT(timer.failed_updates(), testing::IsEmpty());
    pass(50min, 3);
    pass(11min, 4);
    finish(4);
}

TEST_F(ProfileTimerTest, TriesAgainAfterEverLongerPausesIfACertificateIsUntrusted) {
    auto const untrusted = fail("a login page").with(Fault{FaultKind::CertificateUntrusted});
    Failure const silent = ServerNotReached{"no network"};
    set_interval(5, 1);
    timer.init();
    pass(0s, 1);
    int updates = 1;
    auto const expect_pause = [&](Failure const& outcome, Duration pause) {
        failure = outcome;
        finish(updates);
        pass(pause - 10s, updates);
        pass(11s, ++updates);
    };
    for (auto const& [outcome, pause] : std::vector<std::pair<Failure, Duration>>{
             {silent, 1min},
             {silent, 2min},
             {untrusted, 1min},
             {untrusted, 2min},
             {silent, 4min},
             {untrusted, 4min},
             {untrusted, 5min},
             {fail("404"), 5min},
             {untrusted, 1min},
             {untrusted, 2min},
         })
        expect_pause(outcome, pause);
    finish(updates);
    timer.on_updated("R1");  // by the user
    pass(5min, ++updates);
    expect_pause(untrusted, 1min);
    finish(updates);
}

TEST_F(ProfileTimerTest, BearsAnyNumber) {
    timer.init();
    for (auto [minutes, updated] : {std::pair<std::uint64_t, std::uint64_t>{UINT64_MAX, 1},
                                    {INT64_MAX / 60, 100},
                                    {1'000'000'000, UINT64_MAX}}) {
        set_interval(minutes, updated);
        EXPECT_EQ(timer.next_update_time("R1"), std::nullopt);
        pass(1h, 0);
    }
}

}  // namespace
}  // namespace tolmo
