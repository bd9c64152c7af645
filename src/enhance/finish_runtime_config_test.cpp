#include "enhance/finish_runtime_config.h"

#include <fstream>

#include <gmock/gmock.h>

#include "data/yaml.h"
#include "tests/support/temporary_environment.h"
#include "tests/support/temporary_folder.h"
#include "utils/dirs.h"

namespace tolmo {
namespace {

TEST(RuntimeConfig, KeepsDownloadsAwayFromOurFiles) {
    TemporaryFolder home;
    TemporaryEnvironment environment{{"XDG_DATA_HOME", home.path().c_str()}};
    auto config =
        *read_yaml(
             "{mixed-port: 1, tunnels: [{proxy: gone}], rule-providers: {"
             "a: {type: http, url: u, path: ./tolmo.yaml}, b: {type: http, url: u, path: rules.yaml},"
             "c: {type: http, url: u, path: page/localstorage/x}, d: {type: http, url: u, path: start.sh}}}")
             .take()
             .mapping();
    EXPECT_FALSE(finish_runtime_config(config, 0)) << "there is no home yet";

    auto const script = app_home_dir().take() / "start.sh";
    std::filesystem::create_directories(script.parent_path());
    std::ofstream(script) << "true";
    ASSERT_TRUE(finish_runtime_config(config, 9000, script));
    EXPECT_THAT(config["rule-providers"]["a"]["path"].text()->str(), testing::StartsWith("btn-"));
    EXPECT_EQ(config["rule-providers"]["b"]["path"], Value("rules.yaml"));
    EXPECT_THAT(config["rule-providers"]["c"]["path"].text()->str(), testing::StartsWith("btn-"));
    EXPECT_THAT(config["rule-providers"]["d"]["path"].text()->str(), testing::StartsWith("btn-"));
    EXPECT_EQ(config["mixed-port"], Value(9000));
    EXPECT_EQ(config["tunnels"], Value(List::of(Mapping())));
}

}  // namespace
}  // namespace tolmo
