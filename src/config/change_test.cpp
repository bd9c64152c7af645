/*
 * Tests that a change counts as a whole or not at all, and that changes and updates exclude each
 * other. The first test works on drafts and files in a temporary home. The other two call the
 * begin functions from a second thread, where a short wait shows whether a call is blocked.
 */
#include "config/change.h"

#include <gmock/gmock.h>

#include "base/threads.h"
#include "config/config.h"
#include "tests/support/temporary_home.h"

namespace tolmo {
namespace {

using testing::HasSubstr;

class ChangeTest : public testing::Test {
protected:
    // Touches each thing that a commit settles: two layers with files, the runtime layer without
    // one, and the port override.
    void edit_drafts() {
        config.core_config.draft_mut([](IBraskTemp& core) { core.config.set("mode", "global"); });
        config.settings.draft_mut([](ITolmo& settings) { settings.language = "fa"; });
        config.runtime.replace_draft({.config = {{{"mode", "global"}}}});
        config.runtime_mixed_port_override = 7900;
    }

    // Must stay ahead of `config`, whose constructor loads the layers from the files in the home
    // folder.
    TemporaryHome home;
    Wait wait;
    Config config{[](auto, auto const&) {}};
};

TEST_F(ChangeTest, CountsAsAWholeOrNotAtAll) {
    {
        auto const change = config.begin_change(wait).take();
        edit_drafts();
    }
    EXPECT_NE(config.settings.latest()->language, "fa");
    EXPECT_EQ(config.core_config.latest()->get_mode(), "rule");
    EXPECT_FALSE(config.runtime.latest()->config);
    EXPECT_EQ(config.runtime_mixed_port_override, 0);

    auto change = config.begin_change(wait).take();
    edit_drafts();
    // This makes "tolmo.yaml" a folder, so saving the settings fails after "config.yaml" was
    // already written. The rollback must then remove that new file.
    home.write("tolmo.yaml/in the way", "");
    EXPECT_FALSE(change.commit());
    EXPECT_FALSE(exists(home / "config.yaml"));
    EXPECT_EQ(config.core_config.data()->get_mode(), "rule");

    remove_all(home / "tolmo.yaml");
    ASSERT_TRUE(change.commit());
    // Finds no drafts any more, and returns to the port that commit() recorded, so 7900 remains.
    change.discard();
    EXPECT_THAT(home.read("config.yaml"), HasSubstr("mode: global"));
    EXPECT_THAT(home.read("tolmo.yaml"), HasSubstr("language: fa"));
    EXPECT_EQ((*config.runtime.data()->config)["mode"], Value("global"));
    EXPECT_EQ(config.runtime_mixed_port_override, 7900);
}

TEST_F(ChangeTest, IsMadeAloneAndOthersWait) {
    ThreadPool pool("other");
    auto change = std::optional(config.begin_change(wait).take());
    for (auto begin : {&Config::begin_change, &Config::begin_update, &Config::begin_update_after_others}) {
        auto next = in_background(pool, [&] { return (config.*begin)(wait).ok(); });
        // Still without a result after 100 ms: the call in the pool waits for the lock that
        // `change` holds.
        EXPECT_FALSE(next.get(Wait(std::chrono::milliseconds(100))));
        change.reset();
        EXPECT_TRUE(*next.get(wait));
        // The change begun in the pool was a temporary and has ended with its expression, so the
        // lock is free for the next round.
        change.emplace(config.begin_change(wait).take());
    }
}

TEST_F(ChangeTest, IsRefusedIfItIsTheSecondUpdate) {
    ThreadPool pool("other");
    auto begins = [&](auto begin) {
        Wait const moment(std::chrono::milliseconds(100));
        return *in_background(pool, [&] { return (config.*begin)(moment).ok(); }).get(wait);
    };
    for (auto first : {&Config::begin_update, &Config::begin_update_after_others}) {
        auto const update = (config.*first)(wait).take();
        auto const second = in_background(pool, [&] {
                                return config.begin_update(wait).failure().find<UpdateUnderWay>() != nullptr;
                            }).get(wait);
        EXPECT_TRUE(*second);
        // This function waits for the update lock instead of being refused, so here it fails when
        // its 100 ms are over.
        EXPECT_FALSE(begins(&Config::begin_update_after_others));
    }
    EXPECT_TRUE(begins(&Config::begin_update));
}

}  // namespace
}  // namespace tolmo
