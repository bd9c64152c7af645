/*
 * Builds whole configurations from files in a temporary home folder and checks the merged keys,
 * the notices, the DNS override and the failures. The fixture's build() parses a profile list from
 * YAML and hands it to one chain, with a base configuration that holds only "mode: rule". That
 * chain lives as long as the test, so files stay cached and script failures stay remembered from
 * one build to the next, which the tests with several builds depend on.
 */
#include "enhance/enhance.h"

#include <gmock/gmock.h>

#include "data/yaml.h"
#include "tests/support/temporary_home.h"

namespace tolmo {
namespace {

using testing::Contains;
using testing::Key;

class Enhance : public testing::Test {
protected:
    Result<IRuntime> build(std::string_view profiles, EnhanceSettings const& settings = {}) {
        return chain.enhance(read_yaml<IProfiles>(profiles).take(), Mapping{{"mode", "rule"}}, settings,
                             wait);
    }

    TemporaryHome home;
    Wait wait;
    std::vector<std::string> notices;
    // Keeps each notice as "key item: problem". The uid comes from the fault inside the failure,
    // which is dereferenced unchecked, so a notice without a fault would break the test here.
    EnhanceChain chain{[this](std::string_view key, Failure const& problem) {
        notices.push_back(fmt::format("{} {}: {}", key, fault_of(problem)->values["item"], problem.full()));
    }};
};

// No item has the uid "gone", so a build with this list also shows that a missing layer is left
// out instead of failing. Merge and Script aren't named in the option and take effect all the
// same.
constexpr auto profiles = R"(
current: R1
items:
- {uid: R1, type: remote, name: home, file: R1.yaml, option: {merge: m1, script: gone, rules: r1}}
- {uid: m1, type: merge, file: m1.yaml}
- {uid: r1, type: rules, file: r1.yaml}
- {uid: Merge, type: merge, file: Merge.yaml}
- {uid: Script, type: script, file: Script.js}
)";

TEST_F(Enhance, PutsTheLayersOfAProfileTogether) {
    home.write("profiles/R1.yaml", "rules: [b]\nx: profile");
    home.write("profiles/m1.yaml", "x: merge\nmode: direct");
    home.write("profiles/r1.yaml", "prepend: [a]\nappend: []\ndelete: []");
    home.write("profiles/Merge.yaml", "y: global");
    home.write("profiles/Script.js", "function main(config, name) { config.z = name; return config }");
    auto runtime = build(profiles).take();
    auto const& config = *runtime.config;
    EXPECT_EQ(config["rules"], Value(List::of("a", "b")));
    EXPECT_EQ(config["x"], Value("merge"));
    EXPECT_EQ(config["y"], Value("global"));
    // The base configuration wins over m1, which asked for "direct". The attempt shows up in
    // discarded_keys below.
    EXPECT_EQ(config["mode"], Value("rule"));
    EXPECT_EQ(config["z"], Value("home"));
    EXPECT_THAT(runtime.item_logs, Contains(Key("m1")));
    EXPECT_THAT(runtime.discarded_keys, testing::ElementsAre("mode"));
    EXPECT_EQ(runtime.dns_override->profile_uid, "R1");
}

TEST_F(Enhance, TellsOnceWhyAScriptHadNoEffect) {
    home.write("profiles/R1.yaml", "a: 1");
    // Returns the notices of this one build and empties the list for the next. The scripts differ
    // in length, so the file cache sees each change even if the modification time is the same.
    auto const build_with = [&](std::string_view script) {
        home.write("profiles/Script.js", script);
        EXPECT_TRUE(build(profiles));
        return std::exchange(notices, {});
    };
    auto const thrown = build_with("function main(config) {\n  return config.b.c\n}");
    ASSERT_THAT(thrown, testing::SizeIs(1));
    EXPECT_THAT(thrown[0], testing::MatchesRegex("config_validate::script_error Script: Script.js: "
                                                 "Script execution failed: TypeError: .* \\(line 2\\)"));
    // The script is unchanged and fails for the same reason, so nothing is told. The next one
    // fails for another reason and is told again.
    EXPECT_TRUE(build(profiles));
    EXPECT_THAT(notices, testing::IsEmpty());
    EXPECT_THAT(build_with("function main() {}"),
                testing::ElementsAre(
                    "config_validate::script_error Script: Script.js: main function should return object"));
    EXPECT_THAT(build_with("function main(config) { return config } // fine"), testing::IsEmpty());
}

// Without a current profile even the global merge document is left out, and the DNS state carries
// an empty uid.
TEST_F(Enhance, WithoutAProfileOnlyTheSettingsCount) {
    home.write("profiles/Merge.yaml", "y: global");
    auto runtime = build("{items: [{uid: Merge, type: merge, file: Merge.yaml}]}").take();
    EXPECT_FALSE(runtime.config->contains("y"));
    EXPECT_EQ((*runtime.config)["mode"], Value("rule"));
    EXPECT_EQ(runtime.dns_override->profile_uid, "");
}

TEST_F(Enhance, FailsWithoutTheProfilesFile) {
    auto failure = [&](std::string_view profiles) { return build(profiles).failure().full(); };
    EXPECT_EQ(failure("{current: a, items: [{uid: b}]}"),
              "failed to read current profile \"a\": failed to find the current profile \"uid:a\"");
    EXPECT_EQ(failure("{current: a, items: [{uid: a}]}"),
              "failed to read current profile \"a\": failed to get the file field");
    EXPECT_EQ(failure("{current: a, items: [{uid: a, file: ../tolmo.yaml}]}"),
              "failed to read current profile \"a\": profile file must be a single filename");
    // Without a list of items, read_current_profile() returns an empty mapping, so this failure
    // comes from another step of the build and has another wording.
    EXPECT_EQ(failure("{current: a}"),
              "failed to get current profile \"a\": failed to get the profile item \"uid:a\"");
    EXPECT_THAT(failure("{current: a, items: [{uid: a, file: gone}]}"),
                testing::StartsWith("failed to read current profile \"a\": "));
}

TEST_F(Enhance, AsksForAConfirmationBeforeItOverridesDns) {
    home.write("dns_config.yaml", "dns: {nameserver: [mine]}");
    home.write("profiles/R1.yaml", "dns: {nameserver: [theirs], nameserver-policy: {a: b}}");
    auto nameserver = [&](EnhanceSettings const& settings) {
        auto runtime = build(profiles, settings).take();
        return std::pair((*runtime.config)["dns"]["nameserver"], *runtime.dns_override);
    };
    Value const mine = List::of("mine"), theirs = List::of("theirs");
    EXPECT_EQ(nameserver({}).first, theirs);
    // The first build with the override on changes nothing yet, but returns the fingerprint that
    // counts as the confirmation when it is passed back.
    auto [unconfirmed, state] = nameserver({.dns_override = true});
    EXPECT_EQ(unconfirmed, theirs);
    EXPECT_FALSE(state.applied);
    EXPECT_EQ(nameserver({.dns_override = true, .dns_confirmation = state.fingerprint}).first, mine);

    // With the file gone there is nothing to override with, so the profile's servers return while
    // the confirmed state stays applied.
    std::filesystem::remove(home / "dns_config.yaml");
    auto [without_file, still_on] = nameserver({.dns_override = true, .dns_confirmation = state.fingerprint});
    EXPECT_EQ(without_file, theirs);
    EXPECT_TRUE(still_on.applied) << "the user's choice stays";
}

// Other trouble with a layer only leaves that layer out. A stop has to end the build with a
// failure that holds Stopped, so that no half-built configuration is returned.
TEST_F(Enhance, AnAbandonedBuildReturnsNothing) {
    home.write("profiles/R1.yaml", "a: 1");
    home.write("profiles/m1.yaml", "mode: direct");
    wait.stop();
    EXPECT_TRUE(build(profiles).failure().find<Stopped>());
}

}  // namespace
}  // namespace tolmo
