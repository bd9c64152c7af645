/*
 * Runs the token and the file checks against real files in temporary homes. The token tests cover
 * creation by several callers at once, replacement of a damaged or unreadable token, and refusal
 * of another user's. The others follow private and lock files through changes of mode, kind and
 * name. Cases with a second user need root and are skipped without it.
 */
#include "core/owner_identity/private_files.h"

#include <thread>

#include <gmock/gmock.h>
#include <sys/stat.h>

#include "base/hex.h"
#include "core/owner_identity/credentials.h"
#include "tests/support/temporary_home.h"

namespace tolmo {
namespace {

namespace fs = std::filesystem;

// Gives the outermost message alone, without the system error that caused it.
std::string text_of(auto const& result) { return result ? "ok" : result.failure().message(); }

TEST(OwnerToken, IsMadeOnceAndKeptPrivate) {
    TemporaryHome const home;
    std::array<std::string, 8> tokens;
    {
        // The threads join at the end of this block, so the tokens are all set before they are
        // compared.
        std::vector<std::jthread> callers;
        for (auto& token : tokens) callers.emplace_back([&] { token = *build_service_credentials()->token; });
    }
    EXPECT_THAT(tokens, testing::Each(to_hex(home.read(owner_token_file))));
    // No temporary file of a caller that lost may remain beside the token.
    EXPECT_THAT(home.names(), testing::ElementsAre(owner_token_file));

    // Open permissions on the user's own token are tightened to 0600, and the token itself stays
    // the same.
    fs::permissions(home / owner_token_file, fs::perms::all);
    EXPECT_EQ(build_service_credentials()->token, tokens[0]);
    EXPECT_EQ(status(home / owner_token_file).permissions(), fs::perms(0600));
}

TEST(OwnerToken, IsReplacedIfItIsDamagedButNotIfItIsAnotherUsers) {
    TemporaryHome const home;
    // This has the size of a valid token, so following the link below would yield a usable one.
    // The check after the loop shows that replacing the link leaves its target alone.
    home.write("other", std::string(32, 'x'));
    std::function<void()> const damages[] = {
        [&] { home.write(owner_token_file, ""); },
        [&] { home.write(owner_token_file, std::string(31, 'x')); },
        [&] { create_symlink(home / "other", home / owner_token_file); },
        [&] { mkfifo((home / owner_token_file).c_str(), 0600); },
        [&] { create_directory(home / owner_token_file); },
    };
    for (auto const& damage : damages) {
        // Clears the token that the previous round created, since a link, pipe or directory can't
        // be made under a name in use.
        remove(home / owner_token_file);
        damage();
        auto const credentials = build_service_credentials();
        ASSERT_TRUE(credentials) << credentials.failure().full();
        EXPECT_EQ(credentials->token, to_hex(home.read(owner_token_file)));
        EXPECT_EQ(symlink_status(home / owner_token_file).permissions(), fs::perms(0600));
    }
    EXPECT_EQ(home.read("other"), std::string(32, 'x'));

    // The two sizes reach the same message by different ways: 32 bytes are refused while the token
    // is read, 31 count as damaged and are refused when the file is to be removed.
    for (auto const size : {31, 32}) {
        home.write(owner_token_file, std::string(size, 'x'));
        if (geteuid() != 0 || chown((home / owner_token_file).c_str(), 1000, 1000) != 0)
            GTEST_SKIP() << "no second user";
        EXPECT_EQ(text_of(build_service_credentials()), "owner token belongs to a different Windows user");
    }
}

TEST(OwnerToken, IsReplacedIfItsOwnerMayNotReadIt) {
    TemporaryFolder const folder;
    if (geteuid() != 0 || chown(folder.path().c_str(), 1000, 1000) != 0) GTEST_SKIP() << "no second user";
    // Root may read a file whatever its mode, so the denial only shows under another effective
    // user.
    ASSERT_EQ(seteuid(1000), 0);
    auto const token = load_or_create_owner_token(folder.path());
    chmod((folder.path() / owner_token_file).c_str(), 0);
    auto const next = load_or_create_owner_token(folder.path());
    // Root is restored before the assertion, which would otherwise leave the test with the process
    // still running as the other user.
    ASSERT_EQ(seteuid(0), 0);
    ASSERT_TRUE(next) << next.failure().full();
    EXPECT_NE(*next, *token);
}

TEST(PrivateFiles, AreCheckedAtEveryOpen) {
    TemporaryHome const home;
    auto const file = home / "record";
    EXPECT_EQ(text_of(open_private_user_file(file)), "failed to open private current-user file");
    // Opening the lock creates the file with mode 0600, which is why the stricter open accepts it
    // next.
    ASSERT_TRUE(open_user_lock_file(file));
    EXPECT_EQ(text_of(open_private_user_file(file)), "ok");
    chmod(file.c_str(), 0640);
    EXPECT_EQ(text_of(open_private_user_file(file)), "current-user file DACL grants access to another SID");

    create_symlink(file, home / "link");
    mkfifo((home / "pipe").c_str(), 0600);
    // The link is refused as a link, whatever it leads to. The pipe has no writer, so an open that
    // waited for one would hang here.
    for (auto const* name : {"link", "pipe"}) {
        EXPECT_EQ(text_of(open_private_user_file(home / name)), "current-user file is not an ordinary file");
        EXPECT_EQ(text_of(open_user_lock_file(home / name)),
                  "current-user lock is not an ordinary, single-link file");
    }
}

TEST(PrivateFiles, ALockFileHasOneNameAndKnowsWhenItLostIt) {
    TemporaryHome const home;
    auto const lock = open_user_lock_file(home / "lock").take();
    EXPECT_TRUE(is_file_at(lock, home / "lock"));
    // A second name raises the link count to 2, which the next open refuses.
    create_hard_link(home / "lock", home / "second");
    EXPECT_EQ(text_of(open_user_lock_file(home / "lock")),
              "current-user lock is not an ordinary, single-link file");
    remove(home / "lock");
    EXPECT_EQ(text_of(open_user_lock_file(home / "lock")), "ok");
    // The old file lives on as "second", but the name now leads to the new file that the previous
    // open created, so the inodes differ.
    EXPECT_FALSE(is_file_at(lock, home / "lock"));
}

}  // namespace
}  // namespace tolmo
