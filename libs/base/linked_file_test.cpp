/*
 * Saves through a relative link and checks that the link stays, that changes made by hand are set
 * aside and that a missing target folder is a failure.
 */
#include "base/linked_file.h"

#include <gtest/gtest.h>

#include "base/user_file.h"
#include "tests/support/temporary_folder.h"

namespace tolmo {
namespace {

TEST(LinkedFile, StaysWhereItsUserKeepsIt) {
    TemporaryFolder folder;
    auto const own = folder.path() / "own/a.yaml", link = folder.path() / "a.yaml";
    create_directories(own.parent_path());
    create_symlink("own/a.yaml", link);
    ASSERT_TRUE(save_behind_link(link, "first")) << "there may be nothing there yet";

    std::filesystem::path copy;
    // Notes where a copy is put, so an empty path means that nothing was set aside.
    WatchedFile const watched(link, [&](auto const& aside) { copy = aside; });
    accept_content(link, "first");
    ASSERT_TRUE(save_behind_link(link, "second", {.header = "# a"}));
    EXPECT_EQ(read_text(own).value_or(""), "# a\n\nsecond");
    EXPECT_EQ(copy, "");
    // Bypasses save_behind_link, so this content was never accepted and has to be copied before
    // "third" replaces it.
    ASSERT_TRUE(save_file_atomically(own, "by hand"));
    ASSERT_TRUE(save_behind_link(link, "third"));
    EXPECT_EQ(read_text(own).value_or(""), "third");
    EXPECT_EQ(read_text(copy).value_or(""), "by hand");

    // The link now leads nowhere, and a save must not put a plain file in its place.
    remove_all(own.parent_path());  // a drive that isn't there
    EXPECT_FALSE(save_behind_link(link, "fourth"));
    EXPECT_FALSE(set_aside(link, "unreadable"));
    EXPECT_TRUE(is_symlink(link));
}

}  // namespace
}  // namespace tolmo
