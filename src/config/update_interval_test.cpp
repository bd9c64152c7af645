/*
 * Runs the migration against a temporary home folder and checks the intervals, the rewritten list
 * and the marker file. Each call of start replaces the profiles and builds a new Config, while the
 * folder and thus the marker last for the whole test.
 */
#include "config/update_interval.h"

#include <gmock/gmock.h>

#include "tests/support/temporary_home.h"

namespace tolmo {
namespace {

class UpdateInterval : public testing::Test {
protected:
    // The intervals after a start with these profiles.
    std::vector<std::uint64_t> start(std::string_view profiles) {
        home.write("profiles.yaml", profiles);
        Config config([](auto, auto const&) {});
        migrated = migrate_profile_update_intervals(config, Wait());
        std::vector<std::uint64_t> intervals;
        auto list = config.profiles.data();
        // Each item needs an option here. A missing interval shows as 1, which keeps it apart from
        // a stored 0.
        for (auto const& item : list->items.value_or(std::vector<PrfItem>()))
            intervals.push_back(item.option->update_interval.value_or(1));
        return intervals;
    }

    TemporaryHome home;
    Result<> migrated;
};

constexpr auto profiles = R"({items: [{option: {update_interval: 0}}, {option: {update_interval: 30}},
    {option: {update_interval: 1440}}, {option: {update_interval: 2880}}, {option: {}}]})";

TEST_F(UpdateInterval, IsRaisedToADayOnce) {
    EXPECT_THAT(start(profiles), testing::ElementsAre(0, 1440, 1440, 2880, 1));
    EXPECT_TRUE(migrated);
    EXPECT_THAT(home.read("profiles.yaml"), testing::StartsWith("# Profiles Config for Nimbro\n"));
    EXPECT_EQ(home.read(".update-interval-migrated"), "");
    // The same list again, but the marker now exists, so 30 stays.
    EXPECT_THAT(start(profiles), testing::ElementsAre(0, 30, 1440, 2880, 1));
}

TEST_F(UpdateInterval, WaitsForAListThatCanBeRead) {
    start("items: [");
    EXPECT_EQ(migrated.failure().message(),
              "profiles.yaml was not loaded; refusing to record the migration as done");
    EXPECT_EQ(home.read("profiles.yaml"), "items: [");
    // The failed start left no marker, so this one still migrates.
    EXPECT_THAT(start(profiles), testing::ElementsAre(0, 1440, 1440, 2880, 1));
}

}  // namespace
}  // namespace tolmo
