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
    void edit_drafts() {
        config.core_config.draft_mut([](IBraskTemp& core) { core.config.set("mode", "global"); });
        config.settings.draft_mut([](ITolmo& settings) { settings.language = "fa"; });
        config.runtime.replace_draft({.config = {{{"mode", "global"}}}});
        config.runtime_mixed_port_override = 7900;
    }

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
    home.write("tolmo.yaml/in the way", "");
    EXPECT_FALSE(change.commit());
    EXPECT_FALSE(exists(home / "config.yaml"));
    EXPECT_EQ(config.core_config.data()->get_mode(), "rule");

    remove_all(home / "tolmo.yaml");
    ASSERT_TRUE(change.commit());
    change.discard();
    EXPECT_THAT(home.read("config.yaml"), HasSubstr("mode: global"));
    EXPECT_THAT(home.read("tolmo.yaml"), HasSubstr("language: fa"));
    EXPECT_EQ((*config.runtime.data()->config)["mode"], Value("global"));
    EXPECT_EQ(config.runtime_mixed_port_override, 7900);
}

TEST_F(ChangeTest, IsMadeAloneAndOthersWaitOrAreRefused) {
    auto change = std::optional(config.begin_change(wait).take());
    ThreadPool pool("other");
    auto begins = [&](auto begin) {
        return *in_background(pool, [&] {
                    return (config.*begin)(Wait(std::chrono::seconds(1))).ok();
                }).get(wait);
    };
    auto const soon = &Config::begin_change_soon, after_settings = &Config::begin_settings_change;
    EXPECT_FALSE(begins(soon));
    EXPECT_FALSE(begins(after_settings));
    change.reset();
    EXPECT_TRUE(begins(soon));

    change.emplace(config.begin_settings_change(wait).take());
    EXPECT_FALSE(begins(soon));
    auto expect_to_wait = [&](auto begin) {
        auto next = in_background(pool, [&] { return (config.*begin)(wait).ok(); });
        EXPECT_FALSE(next.get(Wait(std::chrono::milliseconds(500))));
        change.reset();
        EXPECT_TRUE(*next.get(wait));
    };
    expect_to_wait(after_settings);
    for (auto begin : {soon, after_settings}) {
        change.emplace(config.begin_change(wait, ChangeKind::Own).take());
        expect_to_wait(begin);
    }
}

}  // namespace
}  // namespace tolmo
