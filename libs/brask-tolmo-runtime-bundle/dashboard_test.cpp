/*
 * Checks which folder set_dashboard_folder() writes for several spellings of a folder and an
 * address.
 */
#include "brask-tolmo-runtime-bundle/dashboard.h"

#include <gmock/gmock.h>

namespace tolmo {
namespace {

using testing::MatchesRegex;

TEST(Dashboard, SharesItsFolderWithNothing) {
    auto place = [&](std::string_view folder, std::string_view url) {
        Mapping config{{"external-ui", folder}, {"external-ui-url", url}};
        set_dashboard_folder(config);
        return config["external-ui"].text()->str();
    };
    // A number counts as no folder, just as an empty text does, and the name has to go with it.
    for (auto const& no_folder : {Value(""), Value(5)}) {
        Mapping config{{"external-ui", no_folder}, {"external-ui-name", "x"}};
        set_dashboard_folder(config);
        EXPECT_TRUE(config.empty());
    }
    // The last part that is a bare file name wins: in "board/..", the ".." is none, so "board"
    // stays chosen.
    for (auto folder : {"board", "./proxies/board", "board/..", "/etc/board/", "C:\\x\\board"})
        EXPECT_EQ(place(folder, ""), "ui/board") << folder;
    for (auto folder : {".", "/", "../.."}) EXPECT_EQ(place(folder, ""), "ui/page") << folder;
    EXPECT_THAT(place("board", "a"), MatchesRegex("ui/btn-[0-9a-f]{64}"));
    EXPECT_NE(place("board", "a"), place("board", "b"));
}

}  // namespace
}  // namespace tolmo
