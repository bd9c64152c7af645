#include "core/manager/changes.h"

#include "tests/support/updater_test.h"

namespace tolmo {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

class Updates : public UpdaterTest {
protected:
    Updates() {
        apply = [this] {
            ++applied;
            return core_refuses ? fail("no") : Result<>();
        };
        on_end = [this] { ++turns; };
    }

    void set_core_config(std::string_view key, Value value) {
        config.core_config.draft_mut([&](IBraskTemp& core) { core.config.set(key, value); });
        config.core_config.apply();
    }
    // The mode in the configuration that counts, and in the core's file.
    std::string mode() {
        auto const runtime = config.runtime.latest();
        EXPECT_EQ(runtime, config.runtime.data()) << "a draft is left";
        auto mode = (*runtime->config)["mode"].text()->str();
        EXPECT_THAT(home.read("brask-tolmo.yaml"), HasSubstr("mode: " + mode));
        return mode;
    }

    int applied = 0;
    bool core_refuses = false;
    int turns = 0;
};

TEST_F(Updates, CountOnceTheCoreRunsWithThem) {
    EXPECT_TRUE(changes.update_config(wait)->is_valid());
    EXPECT_EQ(mode(), "rule");
    EXPECT_EQ(applied, 1);

    auto choose_direct = [](IRuntime& runtime) -> Result<> {
        runtime.config->set("mode", "direct");
        return {};
    };
    EXPECT_TRUE(changes.edit_config(choose_direct, wait)->is_valid());
    EXPECT_EQ(mode(), "direct");

    set_core_config("mode", "global");
    set_core_config("mixed-port", "none");
    auto refused = changes.update_config(wait).take();
    EXPECT_EQ(std::get<validation::Invalid>(refused).kind, ValidationErrorKind::CoreRejected);
    EXPECT_THAT(changes.update_config_and_require_valid(wait).failure().message(),
                testing::HasSubstr("cannot unmarshal !!str `none` into int"));
    EXPECT_EQ(mode(), "direct");
    EXPECT_EQ(applied, 2);

    set_core_config("mixed-port", 7897);
    core_refuses = true;
    EXPECT_EQ(changes.update_config(wait).failure().message(), "no");
    EXPECT_EQ((*config.runtime.latest()->config)["mode"], Value("direct"));
    core_refuses = false;
    EXPECT_TRUE(changes.update_config(wait)->is_valid());
    EXPECT_EQ(mode(), "global");
    EXPECT_EQ(turns, 6);
}

TEST_F(Updates, AreMadeOneAtATime) {
    {
        auto const other = config.begin_change(wait);
        auto second = in_background(
            pool, [&] { return changes.update_config_and_require_valid(wait).failure().message(); });
        EXPECT_EQ(*second.get(wait), "Configuration validation is already running");
        EXPECT_EQ(turns, 0);
    }
    EXPECT_TRUE(changes.update_config(wait)->is_valid());
    EXPECT_EQ(turns, 1);

    exiting = true;
    EXPECT_THAT(changes.update_config(wait)->text(), StartsWith("Configuration validation skipped: "));
    EXPECT_EQ(applied, 1);
}

TEST_F(Updates, AreSkippedSoonAfterAnotherUnlessForced) {
    // One that fails at once, so that little time passes.
    config.profiles.replace_draft(IProfiles{.current = "gone"});
    auto is_debounced = [&](bool force) {
        return changes.update_config_with_force(force, wait)->text().ends_with("debounced");
    };
    EXPECT_FALSE(is_debounced(false));
    auto const begun = Clock::now();
    EXPECT_FALSE(is_debounced(true));
    EXPECT_TRUE(is_debounced(false) || Clock::now() - begun >= std::chrono::milliseconds(300));
    Clock::pass(std::chrono::milliseconds(300));
    EXPECT_FALSE(is_debounced(false));
}

TEST_F(Updates, SayWhyTheProfileCanNotBeUsed) {
    config.profiles.replace_draft(IProfiles{.current = "gone"});
    auto outcome = changes.update_config(wait).take();
    EXPECT_EQ(outcome.text(), "failed to get current profile \"gone\"");
    EXPECT_EQ(config.runtime.latest()->config, std::nullopt);
}

}  // namespace
}  // namespace tolmo
