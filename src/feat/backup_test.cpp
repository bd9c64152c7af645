#include "feat/backup.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include "base/files.h"
#include "tests/support/temporary_environment.h"
#include "utils/dirs.h"

namespace tolmo {
namespace {

TEST(LocalBackups, ListsAFileWithATimeThatNoCalendarHas) {
    // Disks cut such a time off. This folder, made by tests/own-machine, is in memory and keeps it.
    TemporaryEnvironment const in_memory{{"XDG_DATA_HOME", std::getenv("XDG_RUNTIME_DIR")}};
    auto const file = local_backup_dir().take() / "a.zip";
    ASSERT_TRUE(save_file_atomically(file, ""));
    timespec const times[] = {{100'000'000'000'000'000, 0}, {100'000'000'000'000'000, 0}};
    ASSERT_EQ(utimensat(AT_FDCWD, file.c_str(), times, 0), 0);
    auto const listed = list_local_backup(Wait()).take();
    ASSERT_EQ(listed.size(), 1);
    EXPECT_EQ(listed.front().last_modified, "9999-12-31T23:59:59+00:00");
}

}  // namespace
}  // namespace tolmo
