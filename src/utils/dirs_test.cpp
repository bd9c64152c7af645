#include "utils/dirs.h"

#include <fstream>

#include <gtest/gtest.h>

#include "build_settings.h"
#include "tests/support/temporary_environment.h"
#include "tests/support/temporary_folder.h"

namespace tolmo {
namespace {

using std::filesystem::exists;

TEST(Dirs, LieBelowTheHomeFolder) {
    TemporaryFolder data;
    TemporaryEnvironment environment{{"XDG_DATA_HOME", data.path().c_str()}};
    auto home = data.path() / build_settings::identifier;
    EXPECT_EQ(tolmo_config_path().take(), home / "tolmo.yaml");
    EXPECT_EQ(app_log_file_path().take(), home / "logs" / "latest.log");
    EXPECT_FALSE(exists(home));

    EXPECT_EQ(core_log_file_path(false).take(), home / "logs" / "sidecar" / "sidecar_latest.log");
    EXPECT_TRUE(exists(home / "logs" / "sidecar"));
    EXPECT_FALSE(exists(home / "logs" / "service"));
    std::ofstream(home / "logs" / "service") << "in the way";
    EXPECT_EQ(core_log_file_path(true).take(), home / "logs" / "service" / "service_latest.log");

    EXPECT_TRUE(exists(local_backup_dir().take()));
    EXPECT_TRUE(local_backup_dir().ok()) << "the second time";
}

TEST(Dirs, RemoveAFileThatMayBeMissing) {
    TemporaryFolder folder;
    auto file = folder.path() / "file";
    EXPECT_TRUE(remove_file_if_exists(file).ok());
    std::ofstream(file) << "text";
    EXPECT_TRUE(remove_file_if_exists(file).ok());
    EXPECT_FALSE(exists(file));
    EXPECT_FALSE(remove_file_if_exists(folder.path()).ok()) << "a folder is no file";
}

TEST(Dirs, PathsAreTextIfTheyAreUtf8) {
    EXPECT_EQ(path_to_string("/home/香港").take(), "/home/香港");
    EXPECT_EQ(path_to_string("/home/caf\xE9\\").failure().message(),
              "failed to get path from \"/home/caf\\xe9\\\\\"");
}

}  // namespace
}  // namespace tolmo
