/*
 * Plays through a build in which the DNS override was wanted but left out, and checks the stored
 * settings, the page's events and the pending notice, then that a second run changes nothing.
 */
#include "feat/dns_override_sync.h"

#include <gmock/gmock.h>

#include "core/notify/page_events.h"
#include "tests/support/recording_shell.h"
#include "tests/support/temporary_home.h"

namespace tolmo {
namespace {

using testing::HasSubstr;

// The order of the members matters: the shell, the flag and the pool are built before the events
// that refer to them, and destroyed after them.
class DnsOverrideSyncTest : public testing::Test {
protected:
    // What the page was told, one event after the other.
    bool was_told(std::string_view event) {
        std::lock_guard guard(shell.mutex);
        return std::ranges::any_of(shell.events, [&](auto const& told) { return told.contains(event); });
    }

    TemporaryHome home;
    Wait wait;
    RecordingShell shell;
    std::atomic<bool> exiting = false;
    ThreadPool pool{"test"};
    PageEvents events{shell, exiting, pool};
    Config config{[](auto, auto const&) {}};
    PendingNotices notices{events};
    DnsOverrideSync dns_override{config, events, notices};
};

TEST_F(DnsOverrideSyncTest, TellsWhenTheOverrideCouldNotApply) {
    // DNS settings are on in general and R1 has no entry of its own, so the "enabled: false"
    // expected below can only come from the synchronisation.
    config.settings.draft_mut([](ITolmo& settings) { settings.enable_dns_settings = true; });
    config.settings.apply();
    config.runtime.replace_draft(
        {.dns_override = {{.fingerprint = "F", .profile_uid = "R1", .applied = false, .enabled = true}}});
    config.runtime.apply();
    ASSERT_TRUE(dns_override.sync_dns_override(wait));
    EXPECT_THAT(home.read("tolmo.yaml"), HasSubstr("profile_dns_settings:\n  R1:\n    enabled: false\n"));
    EXPECT_TRUE(was_told("dns_override::auto_disabled"));
    EXPECT_TRUE(notices.take_dns_override_notice());

    auto settled = config.settings.data();
    // The state still says "not applied", but the entry agrees with it now. Getting the same data
    // as before shows that nothing was stored again.
    ASSERT_TRUE(dns_override.sync_dns_override(wait));
    EXPECT_EQ(config.settings.data(), settled);
}

}  // namespace
}  // namespace tolmo
