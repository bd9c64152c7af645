/*
 * Checks the write-back of a build's outcome into a profile's DNS entry: first for builds that
 * followed the current settings, then for states that no longer match them or name no profile.
 */
#include "config/profile_dns.h"

#include <gtest/gtest.h>

namespace tolmo {
namespace {

using Entry = std::optional<ProfileDnsSettings>;

Entry entry_in(ITolmo const& settings) {
    auto found = settings.profile_dns_settings.find("R1");
    return found == settings.profile_dns_settings.end() ? Entry() : found->second;
}

// With the general switch on and a build that has just followed the settings.
TEST(ProfileDns, FollowsWhatABuildMadeOfIt) {
    struct {
        Entry before;
        // The fingerprint that the build reports; absent if it has none.
        std::optional<std::string> own_keys;
        Entry after;
    } const cases[] = {
        {{}, {}, {{true, {}}}},
        {{}, "F", {{false, {}}}},
        {{{true, {}}}, {}, {{true, {}}}},
        {{{true, {}}}, "F", {{false, {}}}},
        {{{false, {}}}, "F", {{false, {}}}},
        {{{true, "F"}}, {}, {{true, {}}}},
        {{{true, "F"}}, "F", {{true, "F"}}},
        {{{true, "F"}}, "G", {{false, {}}}},
        {{{false, "F"}}, "F", {{false, "F"}}},
    };
    for (std::size_t i = 0; i < std::size(cases); ++i) {
        auto const& [before, own_keys, after] = cases[i];
        ITolmo settings{.enable_dns_settings = true};
        if (before) settings.profile_dns_settings["R1"] = *before;
        auto wanted = resolve_profile_dns_settings(settings, "R1");
        DnsOverrideState state{.fingerprint = own_keys, .profile_uid = "R1", .enabled = wanted.enabled};
        if (wanted.confirmation) state.confirmation = wanted.confirmation->str();
        // Plays the build: the settings apply if they are on and there is either no fingerprint or
        // a confirmation equal to it. With {true, "F"} and "G" they don't, so the entry ends as
        // {false, none}.
        state.applied = state.enabled && (!own_keys || state.confirmation == own_keys);

        // The first case counts as a change, though the profile is on before and after: it gains
        // an entry of its own.
        EXPECT_EQ(write_back_dns_override_state(state, settings), before != after) << i;
        EXPECT_EQ(entry_in(settings), after) << i;
    }
}

TEST(ProfileDns, LeavesAloneWhatTheUserChangedSince) {
    ITolmo settings{.enable_dns_settings = true};
    // Without an entry the profile resolves to on and unconfirmed. This state differs in the
    // switch, the next one only in the confirmation.
    EXPECT_FALSE(write_back_dns_override_state({.profile_uid = "R1", .enabled = false}, settings));
    EXPECT_FALSE(write_back_dns_override_state(
        {.confirmation = "F", .profile_uid = "R1", .applied = true, .enabled = true}, settings));
    EXPECT_FALSE(write_back_dns_override_state({.profile_uid = "", .enabled = true}, settings));
    EXPECT_TRUE(settings.profile_dns_settings.empty());
}

}  // namespace
}  // namespace tolmo
