#include "feat/profile_switch.h"

#include <gmock/gmock.h>

#include "core/runstate/run_state.h"
#include "core/selection/selected_nodes_replay.h"
#include "corelink/mihomo.h"
#include "tests/support/eventually.h"
#include "tests/support/recording_shell.h"
#include "tests/support/temporary_home.h"

namespace tolmo {
namespace {

TEST(ProfileSwitch, IsNotUndoneByAnUpdateBeforeItsCommit) {
    TemporaryHome home;
    home.write("profiles.yaml", R"(
current: L1
items: [{uid: L1, type: local, file: L1.yaml}, {uid: L2, type: local, file: L2.yaml}]
)");
    home.write("profiles/L1.yaml", "proxies: [{name: first, type: direct}]");
    home.write("profiles/L2.yaml", "proxies: [{name: second, type: direct}]");
    Wait const wait;
    std::atomic<bool> exiting = false;
    PostNotice const no_notice = [](auto&&...) {};
    DiscardedKeysNotice discarded_keys{[] {}};
    Config config{no_notice};
    EnhanceChain chain{no_notice, discarded_keys};
    RuntimeGenerator generator{config, chain};
    Validator validator{{exiting, [] { return "tolmo-mihomo"; }, [](Wait const&) {}}};
    RecordingShell shell;
    ThreadPool pool{"test"};
    PageEvents events{shell, exiting, pool};
    RunState run_state{{events, false}};
    corelink::Mihomo no_core{{.protocol = corelink::Protocol::LocalSocket}};
    SelectedNodesActivator activator;
    SelectedNodesReplay replay{{config, no_core, activator, events}};
    RuntimeUpdater updater{{config, generator, validator, run_state, replay, events, exiting,
                            [](auto&&...) { return Result<>(); }, [] {}}};
    ProfileSwitch profile_switch{{config, updater, activator, events}};

    auto other_edit = std::optional(config.profiles.acquire_draft_edit_lock(wait).take());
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
