/*
 * Saves, creates, copies and reads real files, mostly in a temporary folder that belongs to the
 * test. Results are judged by the bytes read back, by the mode and by names_in, which shows
 * whether a temporary file was left beside the target. Failures are checked down to their message
 * or errno. The test with a full disk mounts a tmpfs, and the one about killing forks a child that
 * saves until it is struck down.
 */
#include "base/files.h"

#include <fstream>

#include <gmock/gmock.h>
#include <signal.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include "base/system_error.h"
#include "tests/support/file_facts.h"
#include "tests/support/own_machine.h"
#include "tests/support/temporary_folder.h"

namespace tolmo {
namespace {

using std::filesystem::path;
using testing::ElementsAre;
using testing::MatchesRegex;

void write(path const& file, std::string_view text) { std::ofstream(file) << text; }

TEST(Files, SavesHeaderAndContentPrivately) {
    TemporaryFolder folder;
    auto file = folder.path() / "profiles.yaml";
    ASSERT_TRUE(save_file_atomically(file, "a: 1\n", {.header = "# Profiles"}).ok());
    EXPECT_EQ(read_text(file).take(), "# Profiles\n\na: 1\n");
    EXPECT_EQ(permissions(file), 0600);

    // A save over an existing file keeps that file's mode, so 0640 has to survive it. Without a
    // header the content stands alone, with no blank line before it.
    std::filesystem::permissions(file, std::filesystem::perms(0640));
    ASSERT_TRUE(save_file_atomically(file, "b").ok());
    EXPECT_EQ(read_text(file).take(), "b");
    EXPECT_EQ(permissions(file), 0640);
    // Keeping a mode of 0 would leave a file that its owner can't open, so the owner's read bit is
    // added: 0 becomes 0400.
    std::filesystem::permissions(file, std::filesystem::perms::none);
    ASSERT_TRUE(save_file_atomically(file, "c").ok());
    EXPECT_EQ(permissions(file), 0400) << "the next start must read it";
    EXPECT_THAT(names_in(folder.path()), ElementsAre("profiles.yaml"));
}

TEST(Files, ReplacesALinkAndNotWhatItPointsTo) {
    TemporaryFolder folder;
    write(folder.path() / "target", "kept");
    std::filesystem::create_symlink("target", folder.path() / "link");
    ASSERT_TRUE(save_file_atomically(folder.path() / "link", "new").ok());
    EXPECT_EQ(read_text(folder.path() / "target").take(), "kept");
    EXPECT_EQ(read_text(folder.path() / "link").take(), "new");
    EXPECT_FALSE(std::filesystem::is_symlink(folder.path() / "link"));
}

TEST(Files, NamesTheStepThatFailed) {
    TemporaryFolder folder;
    // A file can't be renamed over a folder. Writing the temporary file succeeds and only the last
    // step fails, after which the temporary file has to be gone.
    std::filesystem::create_directories(folder.path() / "dns" / "full");
    auto over_folder = save_file_atomically(folder.path() / "dns", "x");
    ASSERT_FALSE(over_folder.ok());
    EXPECT_EQ(over_folder.failure().full(),
              fmt::format("failed to replace file \"{}/dns\": Is a directory", folder.path().string()));
    EXPECT_THAT(names_in(folder.path()), ElementsAre("dns"));

    // The parent folder is missing, so the first step fails already. The pattern spells out the
    // temporary name: the file's own name, ".tmp-", the process id and 21 random characters.
    auto nowhere = save_file_atomically(folder.path() / "no" / ".key", "x");
    ASSERT_FALSE(nowhere.ok());
    EXPECT_THAT(
        nowhere.failure().message(),
        MatchesRegex(fmt::format("failed to create temporary file "
                                 "\"{0}/no/\\.key\\.tmp-{1}-[-_0-9a-zA-Z]{{21}}\" for \"{0}/no/\\.key\"",
                                 folder.path().string(), getpid())));
    EXPECT_EQ(nowhere.failure().find<SystemError>()->code, ENOENT);
}

TEST(Files, KeepsTheOldFileOnAFullDisk) {
    NEEDS_OWN_MACHINE;
    TemporaryFolder folder;
    ASSERT_EQ(mount("small", folder.path().c_str(), "tmpfs", 0, "size=64k"), 0) << SystemError().message();
    auto file = folder.path() / "tolmo.yaml";
    ASSERT_TRUE(save_file_atomically(file, "old").ok());
    // 100,000 bytes don't fit into 64 KiB (65,536 bytes), so space runs out while the temporary
    // file is written and the old file is still in place.
    auto saved = save_file_atomically(file, std::string(100'000, 'x'));
    // Read before umount, because the files vanish with the mount. The checks on them follow after
    // it, since a failing ASSERT returns at once and would leave the folder mounted.
    auto text = read_text(file);
    auto names = names_in(folder.path());
    umount(folder.path().c_str());

    ASSERT_FALSE(saved.ok());
    EXPECT_EQ(
        saved.failure().full(),
        fmt::format("failed to write temporary file for \"{}\": No space left on device", file.string()));
    EXPECT_EQ(text.take(), "old");
    EXPECT_THAT(names, ElementsAre("tolmo.yaml"));
}

TEST(Files, HoldOldOrNewContentWhenKilledAtAnyMoment) {
    TemporaryFolder folder;
    auto file = folder.path() / "config.yaml";
    // Length and bytes both follow from the letter: 'a' (97) gives 29,100 bytes, 'z' (122) gives
    // 36,600. The first byte of a file therefore tells what the whole must be, and a cut or mixed
    // one is noticed.
    auto content = [](char letter) { return std::string(letter * 300, letter); };
    ASSERT_TRUE(save_file_atomically(file, content('z')).ok());
    for (int round = 0; round < 100; ++round) {
        auto saving = fork();
        // The child saves until it is killed and leaves by itself only if a save fails. Letters
        // with an even code ('b' is 98) are saved as lasting, the others not, so both ways are
        // interrupted.
        if (saving == 0)
            for (char letter = 'a';; letter = letter == 'z' ? 'a' : letter + 1)
                if (!save_file_atomically(file, content(letter), {.lasting = letter % 2 == 0}).ok()) _exit(1);
        // Spreads the kill over different moments of a save: 500 µs in round 0, 3497 in round 81,
        // and 534 in round 82, where 3034 wraps around at 3000.
        usleep(500 + round * 37 % 3000);
        kill(saving, SIGKILL);
        int status = 0;
        waitpid(saving, &status, 0);
        ASSERT_TRUE(WIFSIGNALED(status)) << "a save failed";

        auto text = read_text(file);
        ASSERT_TRUE(text.ok());
        ASSERT_TRUE(!text->empty() && *text == content(text->front()))
            << text->size() << " bytes that no save wrote";
    }
}

TEST(Files, AreCreatedOnce) {
    TemporaryFolder folder;
    auto file = folder.path() / ".key";
    EXPECT_EQ(create_file_atomically(file, "first").take(), true);
    // A file that is there already is no failure; the answer is false and its content stays.
    EXPECT_EQ(create_file_atomically(file, "second").take(), false);
    EXPECT_EQ(read_text(file).take(), "first");
    EXPECT_THAT(names_in(folder.path()), ElementsAre(".key"));
}

TEST(Files, ReadOnlyUtf8AsText) {
    TemporaryFolder folder;
    auto file = folder.path() / "text";
    // In UTF-8 the byte E9 opens a sequence of three bytes, which the text doesn't finish. It
    // follows "caf", hence offset 3.
    write(file, "caf\xE9");
    EXPECT_EQ(read_bytes(file).take(), "caf\xE9");
    EXPECT_EQ(read_text(file).failure().message(), "not valid UTF-8 from byte 3 on");
    EXPECT_EQ(read_text(folder.path()).failure().find<SystemError>()->code, EISDIR);
    EXPECT_TRUE(read_bytes("/proc/self/stat").take().starts_with(fmt::format("{} ", getpid())))
        << "files whose size is unknown";
}

TEST(Files, AreReadOnlyIfTheyFitIntoMemory) {
    TemporaryFolder folder;
    auto const file = folder.path() / "sparse";
    write(file, "");
    // One TiB that takes up hardly any disk space, since the file is all hole.
    resize_file(file, std::uintmax_t(1) << 40);
    EXPECT_EQ(read_bytes(file).failure().find<SystemError>()->code, EFBIG);
}

TEST(Files, DontWaitForTheWriterOfANamedPipe) {
    TemporaryFolder folder;
    auto const pipe = folder.path() / "profile.yaml", copy = folder.path() / "copy";
    // Opening a pipe for reading normally blocks until someone writes. Nobody does here, so a
    // blocking open would hang the test.
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    EXPECT_EQ(read_bytes(pipe).failure().message(), "not a regular file");
    EXPECT_FALSE(copy_file_atomically(pipe, copy, IfTaken::replace).ok());
    EXPECT_THAT(names_in(folder.path()), ElementsAre("profile.yaml"));
}

TEST(Files, PathsFromDataStayInsideTheirFolder) {
    for (auto const* name : {"a", "a/b", "a\\b", "./a", "a//b/", "..a", "C:"})
        EXPECT_TRUE(path_inside("/home", name).ok()) << name;
    // Backslashes separate like slashes, and "." parts are dropped.
    EXPECT_EQ(path_inside("/home", ".\\a/./b").take(), "/home/a/b");
    // Any ".." part is refused, even in "a/../b", which would end up inside the folder.
    for (auto name : {"..", "../a", "a/../b", "..\\a", "/etc/passwd", "\\etc", "//host/a"})
        EXPECT_FALSE(path_inside("/home", name).ok()) << name;
    // These would name the folder itself, not something in it.
    for (auto name : {"", ".", "./"}) EXPECT_FALSE(path_inside("/home", name).ok()) << name;
    // The explicit length keeps the zero byte in the view; a C string would end there and name
    // "a".
    EXPECT_FALSE(path_inside("/home", std::string_view("a\0b", 3)).ok());
}

}  // namespace
}  // namespace tolmo
