/*
 * Runs the last steps on a small configuration, with the data folder moved to a temporary one, and
 * once more where the core's folder can't be made.
 */
#include "enhance/finish_runtime_config.h"

#include <fstream>

#include <gmock/gmock.h>

#include "data/yaml.h"
#include "tests/support/temporary_environment.h"
#include "tests/support/temporary_folder.h"
#include "utils/dirs.h"

namespace tolmo {
namespace {

TEST(RuntimeConfig, HasItsFilesInTheCoresFolder) {
    TemporaryFolder data;
    TemporaryEnvironment environment{{"XDG_DATA_HOME", data.path().c_str()}};
    auto config = *read_yaml(
                       "{mixed-port: 1, tunnels: [{proxy: gone}], external-ui: /x/board, "
                       "rule-providers: {a: {type: http, url: u, path: ./cache.db}}}")
                       .take()
                       .mapping();
    ASSERT_TRUE(finish_runtime_config(config, "R1", 9000));
    auto const core_home = core_home_dir().take();
    auto const list = config["rule-providers"]["a"]["path"].text()->str();
    // The document asked for ./cache.db. It gets a path under downloads/ instead, whose folder
    // exists before anything is downloaded.
    EXPECT_THAT(list, testing::StartsWith("downloads/"));
    EXPECT_TRUE(is_directory((core_home / list).parent_path()));
    EXPECT_TRUE(exists(core_home / "ui/board/.brask-tolmo"));
    EXPECT_EQ(config["mixed-port"], Value(9000));
    // No proxy is called "gone", so the tunnel loses that key but stays in the list.
    EXPECT_EQ(config["tunnels"], Value(List::of(Mapping())));

    std::filesystem::remove_all(core_home);
    // A plain file now has the folder's name.
    std::ofstream(core_home) << "in its place";
    EXPECT_FALSE(finish_runtime_config(config, "R1", 0));
}

}  // namespace
}  // namespace tolmo
