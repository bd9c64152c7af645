/*
 * Checks how configuration changes wait for or refuse each other, and how a DNS override that
 * couldn't apply is switched off in the stored settings. The fixture puts a ConfigPatcher and a
 * DnsOverrideSync over the same config and events. The first two tests hold a change open on the
 * test thread and run the patch on the pool, so that both sides of the contest are visible.
 */
#include "feat/config_patch.h"

#include "feat/dns_override_sync.h"
#include "tests/support/updater_test.h"

namespace tolmo {
namespace {

using testing::HasSubstr;

class ConfigPatch : public UpdaterTest {
protected:
    ConfigPatch() {
        on_end = [this] { dns_override.trigger(); };
    }

    // What the page was told, one event after the other.
    bool was_told(std::string_view event) {
        std::lock_guard guard(shell.mutex);
        return std::ranges::any_of(shell.events, [&](auto const& told) { return told.contains(event); });
    }

    // Members are built in this order, so what the later ones are given must stand above them.
    LoggingState logs;
    PendingNotices notices{events};
    DnsOverrideSync dns_override{config, events, notices};
    ConfigPatcher patcher{{config, changes, updater, events, logs, run_state}};
};

TEST_F(ConfigPatch, TakesTurns) {
    // Held in an optional, so that `reset()` can end this change in the middle of the test.
    auto other = std::optional(config.begin_settings_change(wait).take());
    auto refused = in_background(
        pool, [&] { return patcher.patch_brask_config({{"mode", "global"}}, wait).failure().message(); });
    EXPECT_EQ(*refused.get(wait), "configuration update is already running");
    EXPECT_EQ(config.core_config.data()->get_mode(), "rule");

    auto patched = in_background(
        pool, [&] { return patcher.patch_tolmo_unless_core_changes({.language = "fa"}, wait); });
    // No result within 20 ms means that the patch waits for its turn; it can finish only after the
    // reset below.
    EXPECT_FALSE(patched.get(Wait(std::chrono::milliseconds(20))));
    other.reset();
    EXPECT_TRUE(patched.get(wait)->ok());
    EXPECT_EQ(config.settings.data()->language, "fa");
    EXPECT_THAT(home.read("tolmo.yaml"), HasSubstr("language: fa\n"));
}

TEST_F(ConfigPatch, IsRefusedWhileTheCoreChanges) {
    auto const other = config.begin_change(wait);
    auto refused = in_background(pool, [&] {
        return patcher.patch_tolmo_unless_core_changes({.language = "fa"}, wait).failure().message();
    });
    EXPECT_EQ(*refused.get(wait), "configuration update is already running");
    EXPECT_FALSE(exists(home / "tolmo.yaml"));
}

TEST_F(ConfigPatch, TellsWhenTheDnsOverrideCouldNotApply) {
    config.settings.draft_mut([](ITolmo& settings) { settings.enable_dns_settings = true; });
    config.settings.apply();
    // Only the draft is replaced, so the first sync still sees the earlier runtime and must leave
    // the settings alone.
    config.runtime.replace_draft(
        {.dns_override = {{.fingerprint = "F", .profile_uid = "R1", .applied = false, .enabled = true}}});
    ASSERT_TRUE(dns_override.sync_dns_override(wait));
    EXPECT_TRUE(config.settings.data()->profile_dns_settings.empty()) << "the build isn't committed";

    config.runtime.apply();
    ASSERT_TRUE(dns_override.sync_dns_override(wait));
    EXPECT_THAT(home.read("tolmo.yaml"), HasSubstr("profile_dns_settings:\n  R1:\n    enabled: false\n"));
    EXPECT_TRUE(was_told("dns_override::auto_disabled"));
    EXPECT_TRUE(notices.take_dns_override_notice());

    // A second sync over the same runtime must find nothing left to do.
    auto settled = config.settings.data();
    ASSERT_TRUE(dns_override.sync_dns_override(wait));
    EXPECT_EQ(config.settings.data(), settled);
}

}  // namespace
}  // namespace tolmo
