/*
 * Holds a profile switch open between the core's change and the commit, and checks that a
 * configuration update arriving in that gap is refused and leaves the switch intact. Each of the
 * two local profiles has one node with its own name, so the runtime file shows which profile it
 * was built from.
 */
#include "feat/profile_switch.h"

#include "tests/support/eventually.h"
#include "tests/support/updater_test.h"

namespace tolmo {
namespace {

using ProfileSwitchTest = UpdaterTest;

TEST_F(ProfileSwitchTest, IsNotUndoneByAnUpdateBeforeItsCommit) {
    IProfiles profiles;
    for (auto const& [uid, node] : {std::pair{"L1", "first"}, {"L2", "second"}}) {
        home.write(fmt::format("profiles/{}.yaml", uid),
                   fmt::format("proxies: [{{name: {}, type: direct}}]", node));
        profiles.push_item({.uid = uid, .itype = "local", .file = fmt::format("{}.yaml", uid)});
    }
    config.profiles.replace_draft(std::move(profiles));
    config.profiles.apply();
    ProfileSwitch profile_switch{{config, changes, updater, activator, events, no_core}};

    std::atomic<bool> core_has_changed = false;
    apply = [&] { return core_has_changed = true, Result<>(); };
    // Taken on the test's thread, this keeps the switch from committing until the reset() below.
    auto other_edit =
        std::make_unique<Layer<IProfiles>::EditLock::Held>(config.profiles.lock_edits(wait).take());
    auto switched = in_background(pool, [&] { return profile_switch.patch_profiles_config(wait, {"L2"}); });
    // Without this wait the update might begin first, and the switch would be the one refused.
    EXPECT_TRUE(eventually([&] { return core_has_changed.load(); }));
    auto update = in_background(pool, [&] { return changes.update_config(wait)->text(); });
    EXPECT_EQ(*update.get(wait), "Configuration validation is already running");
    other_edit.reset();
    EXPECT_TRUE(switched.get(wait)->take().is_valid());
    EXPECT_EQ(config.profiles.data()->current, "L2");
    EXPECT_THAT(home.read("brask-tolmo.yaml"), testing::HasSubstr("name: second"));
}

}  // namespace
}  // namespace tolmo
