/*
 * Checks that no archive is made while a change of the settings or an edit of the profiles is
 * held, and that one is made after both have ended.
 */
#include "core/backup/archive.h"

#include <gtest/gtest.h>

#include "base/threads.h"
#include "config/config.h"
#include "tests/support/temporary_home.h"

namespace tolmo {
namespace {

TEST(BackupArchive, WaitsForAChangeOfTheProfilesOrSettings) {
    TemporaryHome const home;
    for (auto const* name : {"config.yaml", "tolmo.yaml", "profiles.yaml"}) home.write(name, "{}");
    Config config([](auto, auto const&) {});
    ThreadPool pool("backup");
    // Runs on another thread while this one holds the lock; the limit of 50 ms turns the wait into
    // a failure.
    auto create = [&] {
        return *in_background(pool, [&] {
                    return create_backup_archive(config, Wait(std::chrono::milliseconds(50))).ok();
                }).get(Wait());
    };
    {
        auto const change = config.begin_change(Wait());
        EXPECT_FALSE(create());
    }
    {
        auto const edit = config.profiles.lock_edits(Wait());
        EXPECT_FALSE(create());
    }
    EXPECT_TRUE(create());
}

}  // namespace
}  // namespace tolmo
