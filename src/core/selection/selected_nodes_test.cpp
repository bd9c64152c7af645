#include "core/selection/selected_nodes.h"

#include <gmock/gmock.h>

#include "config/profile_list.h"
#include "tests/support/log_capture.h"
#include "tests/support/recording_shell.h"
#include "tests/support/temporary_home.h"

namespace tolmo {
namespace {

TEST(SelectedNodes, AreRememberedForTheCurrentProfile) {
    LogCapture const log;  // or others get to see what it says of missing files
    TemporaryHome home;
    home.write("profiles.yaml",
               "current: L1\nitems: [{uid: L1, selected: [{name: G, now: old}, {name: G, now: a}]}]");
    Config config([](auto, auto const&) {});
    RecordingShell shell;
    std::atomic<bool> exiting = false;
    ThreadPool pool("test");
    PageEvents events(shell, exiting, pool);
    SelectedNodesActivator activator;
    SelectedNodes selected_nodes{{config, activator, events}};
    Wait const wait;
    // Whether that takes back what was to be replayed.
    auto save = [&](std::string const& group, std::string const& node) {
        auto waiter = std::make_shared<int>();
        std::weak_ptr<int> const replay = waiter;
        activator.submit({.completion = std::move(waiter)});
        selected_nodes.save_selected_node(wait, group, node).take();
        return replay.expired();
    };

    auto before = home.read("profiles.yaml");
    EXPECT_FALSE(save("G", "a"));
    EXPECT_EQ(home.read("profiles.yaml"), before);
    EXPECT_TRUE(save("G", "b"));
    EXPECT_TRUE(save("H", "c"));
    EXPECT_TRUE(activator.take(Wait(std::chrono::milliseconds(1)))) << "the other groups still need it";
    EXPECT_THAT(home.read("profiles.yaml"),
                testing::HasSubstr("  - name: G\n    now: b\n  - name: H\n    now: c\n"));

    // A replay that ends between the core's choice and its record may have undone the former.
    activator.submit({});
    {
        auto const choice = selected_nodes.begin_choice();
        activator.finish(*activator.take(wait)->current);
    }
    Wait const no_time(std::chrono::milliseconds(1));
    auto again = activator.take(no_time);
    ASSERT_TRUE(again);
    EXPECT_TRUE(again->value.repeats_choices);
    activator.finish(*again->current);
    selected_nodes.begin_choice();
    EXPECT_FALSE(activator.take(no_time));

    selected_nodes.clear_selected_node(wait, "G").take();
    EXPECT_THAT(home.read("profiles.yaml"), testing::HasSubstr("selected:\n  - name: H\n"));
    selected_nodes.clear_selected_node(wait, "H").take();
    EXPECT_THAT(home.read("profiles.yaml"), testing::Not(testing::HasSubstr("selected")));

    edit_profiles(config, wait, [](IProfiles& profiles) -> Result<bool> {
        profiles.current.reset();
        return false;
    }).take();
    EXPECT_FALSE(save("G", "c"));
}

}  // namespace
}  // namespace tolmo
