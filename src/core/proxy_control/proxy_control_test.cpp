#include "core/proxy_control/proxy_control.h"

#include <csignal>

#include <gmock/gmock.h>

#include "config/config.h"
#include "core/notify/pending_failures.h"
#include "core/runstate/run_state.h"
#include "data/json.h"
#include "platform/processes.h"
#include "tests/support/eventually.h"
#include "tests/support/recording_shell.h"
#include "tests/support/temporary_home.h"
#include "tests/support/test_desktop.h"

namespace tolmo {
namespace {

using namespace std::chrono_literals;

TEST(ProxyTargetTest, FollowsTheSettings) {
    auto fixed = [](std::string_view settings) {
        return std::get<Sysproxy>(desired_proxy_target(*read_json<ITolmo>(settings), 7897, 1, 1).setting);
    };
    auto const usual = fixed(R"({"enable_system_proxy":true,"use_default_bypass":false})").bypass;
    EXPECT_THAT(usual, testing::StartsWith("localhost;127.0.0.1;127.*;192.168.*;"));
    EXPECT_THAT(usual, testing::EndsWith("172.31.*;::1;*.local;*.lan;*.home.arpa;<local>"));
    EXPECT_EQ(fixed(R"({"enable_system_proxy":true,"system_proxy_bypass":" a;"})").bypass, usual + "; a;");
    EXPECT_EQ(fixed(R"({"enable_system_proxy":true,"proxy_host":"[::1]"})").host, "::1");

    ITolmo settings{.enable_proxy_guard = true};
    EXPECT_FALSE(desired_proxy_target(settings, 7897, 1, 1).guard_seconds);
    settings.enable_system_proxy = true;
    EXPECT_EQ(desired_proxy_target(settings, 7897, 1, 1).guard_interval(), 30s);
    settings.proxy_guard_duration = 0;
    EXPECT_EQ(desired_proxy_target(settings, 7897, 1, 1).guard_interval(), 1s);
    settings.proxy_guard_duration = UINT64_MAX;
    EXPECT_GT(desired_proxy_target(settings, 7897, 1, 1).guard_interval(), 24h);
}

class ProxyControlTest : public testing::Test {
protected:
    void apply_with_guard() {
        config.settings.draft_mut([](ITolmo& settings) {
            settings.enable_system_proxy = settings.enable_proxy_guard = settings.proxy_auto_config = true;
            settings.proxy_guard_duration = 1;
        });
        ASSERT_TRUE(proxy.apply(ProxyReach::Everywhere, wait));
    }

    TemporaryHome data;
    TemporaryFolder home;
    TestDesktop desktop{home.path()};
    TemporaryEnvironment environment{{"HOME", home.path().c_str()},
                                     {"BRASK_TOLMO_GIO", desktop.breakable_gio_tool().c_str()},
                                     {"GSETTINGS_BACKEND", "keyfile"},
                                     {"XDG_CONFIG_HOME", nullptr},
                                     {"XDG_CURRENT_DESKTOP", nullptr}};
    Wait wait;
    ThreadPool pool{"test"};
    RecordingShell shell;
    std::atomic<bool> exiting = false;
    PageEvents events{shell, exiting, pool};
    PendingFailures failures{events};
    Config config{[](auto, auto const&) {}};
    RunState run_state{{events, false}};
    ProxyControl proxy{{config, failures, run_state, exiting, 99}};
};

TEST_F(ProxyControlTest, AWriteThatChangesNothingLeavesTheGuardOnTheOldSetting) {
    apply_with_guard();
    proxy.refresh_proxy_guard(wait);
    config.settings.draft_mut([](ITolmo& settings) { settings.proxy_auto_config = false; });
    desktop.break_gsettings("[ \"$3\" = host ] && exit 1");
    EXPECT_FALSE(proxy.apply(ProxyReach::Everywhere, wait));
    desktop.set("mode", "'none'");
    EXPECT_TRUE(eventually([&] { return desktop.get("mode") == "'auto'"; }));
}

// The core's stop may take seconds after that, and the proxy would be left on.
TEST_F(ProxyControlTest, AClearEndsTheGuardToo) {
    apply_with_guard();
    proxy.refresh_proxy_guard(wait);
    ASSERT_TRUE(proxy.clear_with_retry(wait));
    Clock::pass(2s);
    sleep_for(300ms, wait);  // a guard would check at once
    EXPECT_EQ(desktop.get("mode"), "'none'");
}

TEST_F(ProxyControlTest, NothingTurnsTheProxyOnAgainAfterTheExitHasClearedIt) {
    apply_with_guard();
    exiting = true;
    ASSERT_TRUE(proxy.clear_with_retry(wait));
    EXPECT_TRUE(proxy.apply(ProxyReach::Everywhere, wait));
    proxy.refresh_proxy_guard(wait);
    sleep_for(300ms, wait);  // a guard would check at once
    EXPECT_EQ(desktop.get("mode"), "'none'");
}

TEST_F(ProxyControlTest, AKilledCleanupIsStartedAgain) {
    auto const cleanup = [&]() -> pid_t {
        for (auto const& process : running_processes().value_or({}))
            if (process.name == "brask-tolmo-proxy-cleanup" &&
                process.arguments.at(0) == app_home_dir().take())
                return process.pid;
        return 0;
    };
    apply_with_guard();
    auto const first = cleanup();
    ASSERT_NE(first, 0);
    kill(first, SIGKILL);
    EXPECT_TRUE(eventually([&] { return cleanup() != 0 && cleanup() != first; }));
    ASSERT_TRUE(proxy.clear_with_retry(wait));
    EXPECT_EQ(cleanup(), 0);
}

// A power cut ends the cleanup too, and the next run may have other ports.
TEST_F(ProxyControlTest, TheNextRunTurnsOffWhatAKilledOneHasLeft) {
    apply_with_guard();
    ProxyControl next{{config, failures, run_state, exiting, 98}};
    ASSERT_TRUE(next.clear_with_retry(wait));
    EXPECT_EQ(desktop.get("mode"), "'none'");
}

TEST_F(ProxyControlTest, AfterAKilledRunADesktopThatLooksForAProxyByItselfGoesOnDoingSo) {
    apply_with_guard();
    desktop.set("autoconfig-url", "''");
    ProxyControl next{{config, failures, run_state, exiting, 98}};
    ASSERT_TRUE(next.clear_with_retry(wait));
    EXPECT_EQ(desktop.get("mode"), "'auto'");
}

}  // namespace
}  // namespace tolmo
