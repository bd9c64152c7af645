/*
 * Runs `init_app_home` on a temporary home that is absent, that holds broken files, or whose
 * settings name some core, and compares the files afterwards.
 */
#include "config/app_home.h"

#include <sys/stat.h>

#include <gmock/gmock.h>

#include "tests/support/temporary_home.h"

namespace tolmo {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

TEST(AppHome, IsCreatedForItsUserAlone) {
    TemporaryHome home;
    // Without the folder, `init_app_home` has to create it itself, so the mode checked below is
    // the one it sets.
    std::filesystem::remove_all(home / "");
    ASSERT_TRUE(init_app_home());
    EXPECT_THAT(home.names(),
                testing::ElementsAre("config.yaml", "logs", "profiles", "profiles.yaml", "tolmo.yaml"));
    EXPECT_THAT(home.read("config.yaml"), StartsWith("# Nimbro\n\nmixed-port: 7897\n"));
    EXPECT_THAT(home.read("tolmo.yaml"), StartsWith("# Nimbro\n\napp_log_level: null\n"));
    EXPECT_EQ(home.read("profiles.yaml"), "# Nimbro\n\ncurrent: null\nitems: null\n");
    struct stat status{};
    // Only the nine permission bits are compared: the folder opens to its owner alone, and the
    // file can be read and written by its owner alone.
    stat((home / "").c_str(), &status);
    EXPECT_EQ(status.st_mode & 0777, 0700);
    stat((home / "config.yaml").c_str(), &status);
    EXPECT_EQ(status.st_mode & 0777, 0600);
}

TEST(AppHome, StaysAsItIs) {
    TemporaryHome home;
    // No YAML reader can make a mapping of this, so the test also shows that unreadable settings
    // don't fail the start.
    for (auto name : {"config.yaml", "tolmo.yaml", "profiles.yaml"}) home.write(name, "{broken");
    ASSERT_TRUE(init_app_home());
    for (auto name : {"config.yaml", "tolmo.yaml", "profiles.yaml"}) EXPECT_EQ(home.read(name), "{broken");
}

TEST(AppHome, MendsTheNameOfTheCoreAlone) {
    TemporaryHome home;
    // Outer spaces are forgiven but letter case is not. An empty name and null are replaced like
    // an unknown one.
    struct {
        std::string_view core;
        bool is_known;
    } const cases[] = {
        {"' tolmo-mihomo '", true},
        {"tolmo-mihomo-alpha", true},
        {"Tolmo-mihomo", false},
        {"mihomo", false},
        {"''", false},
        {"~", false},
    };
    for (auto const& [core, is_known] : cases) {
        auto before = fmt::format("brask_core: {}\nlanguage: fa\n", core);
        home.write("tolmo.yaml", before);
        ASSERT_TRUE(init_app_home());
        auto after = home.read("tolmo.yaml");
        // Equal text proves that the file wasn't saved again, since saving puts a header on top.
        EXPECT_EQ(after == before, is_known) << core;
        if (is_known) continue;
        EXPECT_THAT(after, StartsWith("# Nimbro Config\n\n"));
        EXPECT_THAT(after, HasSubstr("brask_core: tolmo-mihomo\n"));
        EXPECT_THAT(after, HasSubstr("language: fa\n"));
    }
}

}  // namespace
}  // namespace tolmo
