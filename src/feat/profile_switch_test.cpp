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
    corelink::Mihomo const core({});
    ProfileSwitch profile_switch{{config, updater, activator, events, core}};

    auto other_edit = std::make_unique<Draft<IProfiles>::EditLock::Held>(
        config.profiles.acquire_draft_edit_lock(wait).take());
    auto switched = in_background(pool, [&] { return profile_switch.patch_profiles_config(wait, {"L2"}); });
    EXPECT_TRUE(eventually(
        [&] { return config.runtime.data()->config && config.profiles.latest()->current == "L1"; }));
    EXPECT_TRUE(updater.update_config(wait).ok());
    other_edit.reset();
    EXPECT_TRUE(switched.get(wait)->take().is_valid());
    EXPECT_EQ(config.profiles.data()->current, "L2");
    EXPECT_THAT(home.read("brask-tolmo.yaml"), testing::HasSubstr("name: second"));
}

}  // namespace
}  // namespace tolmo
