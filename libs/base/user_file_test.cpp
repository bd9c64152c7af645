/*
 * Plays the program and its user by turns on one file in a temporary folder, and checks which
 * contents survive a save. Plain stream writes stand for edits from outside, save_file_atomically
 * for the program's own, and `told` collects the copies that the watcher hears of. Later steps
 * build on the files and copies that earlier ones left, so their order matters.
 */
#include "base/user_file.h"

#include <fstream>

#include <gmock/gmock.h>
#include <sys/stat.h>

#include "base/files.h"
#include "tests/support/file_facts.h"
#include "tests/support/temporary_folder.h"

namespace tolmo {
namespace {

using std::filesystem::path;
using testing::ElementsAre;
using testing::MatchesRegex;

class UserFile : public testing::Test {
protected:
    void edit(std::string_view text) const { std::ofstream(file) << text; }
    void save(std::string_view text) const { save_file_atomically(file, text, {.header = "# Mine"}).take(); }

    TemporaryFolder folder;
    path const file = folder.path() / "profiles.yaml";
    std::vector<path> told;
    // Declared last and so destroyed first, since the callback uses `folder` and `told`. It is an
    // optional so that a test can stop watching before its end.
    std::optional<WatchedFile> watched{std::in_place, file, [this](path const& copy) {
                                           // The listener may save something itself.
                                           save_file_atomically(folder.path() / "note", "x").take();
                                           told.push_back(copy);
                                       }};
};

TEST_F(UserFile, KeepsWhatAnotherProgramHasWritten) {
    edit("first");
    accept_content(file, "first");
    save("second");
    save("third");
    EXPECT_FALSE(is_to_be_set_aside(file));
    EXPECT_THAT(told, ElementsAre());

    edit("by hand");
    EXPECT_TRUE(is_to_be_set_aside(file));
    save("fourth");
    ASSERT_EQ(told.size(), 1);
    EXPECT_THAT(told[0].filename(), MatchesRegex("profiles.yaml.changed-[0-9]+-[0-9]+"));
    EXPECT_EQ(content(told[0]), "by hand");
    EXPECT_EQ(content(file), "# Mine\n\nfourth");

    // With the file gone, "fifth" has nothing to set aside.
    std::filesystem::remove(file);
    save("fifth");
    edit("by hand");  // there is a copy already
    save("sixth");
    EXPECT_EQ(told.size(), 1);

    watched.reset();
    edit("no longer watched");
    save("last");
    // "no longer watched" is lost without a copy. The one copy left is that of "by hand", and
    // "note" comes from the listener.
    EXPECT_THAT(names_in(folder.path()), ElementsAre("note", "profiles.yaml", told[0].filename()));
}

TEST_F(UserFile, KeepsOneCopyOfWhatCouldNotBeRead) {
    edit("three subscriptions and {a typo");
    set_aside_before_saving(file);
    auto const first = set_aside(file, "unreadable").take();
    EXPECT_TRUE(first.is_new);
    EXPECT_THAT(first.copy.filename(), MatchesRegex("profiles.yaml.unreadable-[0-9]+-[0-9]+"));
    EXPECT_EQ(set_aside(file, "unreadable").take().copy, first.copy);  // as after a kill, at the next start
    EXPECT_EQ(permissions(first.copy), 0600);
    // The copy made above already holds this content, so the save adds none named "changed" and
    // the watcher hears nothing.
    save("new");
    EXPECT_THAT(names_in(folder.path()), ElementsAre("profiles.yaml", first.copy.filename()));

    edit("another typo");
    set_aside_before_saving(file);
    auto const second = set_aside(file, "unreadable").take();
    EXPECT_NE(second.copy, first.copy);
    EXPECT_EQ(content(first.copy), "three subscriptions and {a typo");
    EXPECT_THAT(told, ElementsAre());
}

TEST_F(UserFile, MovesWhatIsNoFile) {
    std::filesystem::create_directory(file);
    std::ofstream(file / "inside") << "x";
    auto const aside = set_aside(file, "unreadable").take();
    // The folder was moved, not copied, so a second call finds nothing there and fails.
    EXPECT_TRUE(is_missing(file));
    EXPECT_EQ(content(aside.copy / "inside"), "x");
    EXPECT_FALSE(set_aside(file, "unreadable").ok());
}

}  // namespace
}  // namespace tolmo
