/*
 * Takes snapshots of three files in a temporary home, changes the files and checks what restoring
 * leaves behind. The files differ in what they were before: filled, empty, absent or marked to be
 * set aside.
 */
#include "config/snapshot.h"

#include <gmock/gmock.h>

#include "base/user_file.h"
#include "tests/support/temporary_home.h"

namespace tolmo {
namespace {

Result<ConfigSnapshot> capture(TemporaryHome const& home) {
    ConfigSnapshot snapshot;
    for (auto name : {"config.yaml", "tolmo.yaml", "brask-tolmo.yaml"}) TRY(snapshot.add(home / name));
    return snapshot;
}

TEST(Snapshot, PutsTheFilesBackAsTheyWere) {
    TemporaryHome home;
    // The byte FF never occurs in UTF-8, so this passes only if content is treated as bytes.
    home.write("config.yaml", "\xFF any bytes");
    // Empty is not absent: this file must come back empty, whereas brask-tolmo.yaml must be gone.
    home.write("tolmo.yaml", "");
    auto snapshot = capture(home).take();
    for (auto name : {"config.yaml", "tolmo.yaml", "brask-tolmo.yaml"}) home.write(name, "new");
    ASSERT_TRUE(snapshot.restore());
    EXPECT_EQ(home.read("config.yaml"), "\xFF any bytes");
    EXPECT_EQ(home.read("tolmo.yaml"), "");
    EXPECT_FALSE(exists(home / "brask-tolmo.yaml"));
}

// Else the next quit would put defaults in its place.
TEST(Snapshot, RemembersWhichFileCouldNotBeRead) {
    TemporaryHome home;
    home.write("tolmo.yaml", "{broken");
    // The mark has to be there before the snapshot, which records it along with the content.
    set_aside_before_saving(home / "tolmo.yaml");
    auto snapshot = capture(home).take();
    ASSERT_TRUE(save_file_atomically(home / "tolmo.yaml", "new"));
    ASSERT_TRUE(snapshot.restore());
    EXPECT_EQ(home.read("tolmo.yaml"), "{broken");
    EXPECT_TRUE(is_to_be_set_aside(home / "tolmo.yaml"));
}

TEST(Snapshot, NamesTheFilesThatItCanNotTakeOrPutBack) {
    TemporaryHome home;
    home.write("tolmo.yaml", "old");
    auto snapshot = capture(home).take();
    // A directory that isn't empty serves both failures: it can't be read as a file, and it can't
    // be removed, though restoring has to remove it because the snapshot saw no file.
    std::filesystem::create_directories(home / "brask-tolmo.yaml/in the way");
    EXPECT_EQ(capture(home).failure().message(),
              "failed to snapshot " + (home / "brask-tolmo.yaml").string());

    home.write("tolmo.yaml", "new");
    EXPECT_THAT(snapshot.restore().failure().message(),
                testing::StartsWith((home / "brask-tolmo.yaml").string() + ": "));
    EXPECT_EQ(home.read("tolmo.yaml"), "old");
}

}  // namespace
}  // namespace tolmo
