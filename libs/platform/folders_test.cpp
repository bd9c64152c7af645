/*
 * Checks which folders the environment selects, who may enter them, and which languages the user's
 * settings yield. Each case sets its variables through TemporaryEnvironment and then asks anew.
 * The test of the runtime folder walks through its places in order of preference, and needs its
 * own machine because it mounts over /tmp and changes an owner.
 */
#include "platform/folders.h"

#include <gmock/gmock.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/sockets.h"
#include "platform/user.h"
#include "tests/support/file_facts.h"
#include "tests/support/own_machine.h"
#include "tests/support/temporary_environment.h"
#include "tests/support/temporary_folder.h"

namespace tolmo {
namespace {

using std::filesystem::path;

TEST(Folders, FollowTheEnvironment) {
    {
        TemporaryEnvironment named{{"XDG_DATA_HOME", "/data"}, {"XDG_CACHE_HOME", "/cache"}};
        EXPECT_EQ(data_root().take(), "/data");
        EXPECT_EQ(cache_root().take(), "/cache");
    }
    // A relative path counts as little as a missing one, so both fall back to folders below HOME.
    TemporaryEnvironment unnamed{
        {"XDG_DATA_HOME", "relative"}, {"XDG_CACHE_HOME", nullptr}, {"HOME", "/home/me"}};
    EXPECT_EQ(data_root().take(), "/home/me/.local/share");
    EXPECT_EQ(cache_root().take(), "/home/me/.cache");
}

// An empty /tmp for one test, which runs on a machine of its own.
struct EmptyTmp {
    EmptyTmp() {
        // Mode 1777 is that of a usual /tmp: everyone may create files, but not remove those of
        // others.
        if (mount("test", "/tmp", "tmpfs", 0, "mode=1777") != 0) throw std::runtime_error("can't mount");
    }
    ~EmptyTmp() { umount2("/tmp", MNT_DETACH); }
};

TEST(Folders, KeepSocketsInAPrivateFolderOfOurs) {
    NEEDS_OWN_MACHINE;
    EmptyTmp tmp;
    TemporaryFolder session;
    TemporaryEnvironment named{{"XDG_RUNTIME_DIR", session.path().c_str()}};
    EXPECT_EQ(sidecar_socket().take(), session.path() / app_name / "core.sock");
    EXPECT_EQ(permissions(session.path() / app_name), 0700);

    // Where that folder is another user's or its name too long for a socket, the user's data folder serves.
    auto deep = session.path() / std::string(80, 'x');
    // The folder is ours, so only its length can rule it out: the 80 letters, what is above them
    // and the socket's name below exceed sun_path.
    std::filesystem::create_directory(deep);
    TemporaryFolder data;
    TemporaryEnvironment const at_home{{"XDG_DATA_HOME", data.path().c_str()}};
    // These fail for different reasons: the first is too long, the second doesn't exist, and the
    // third isn't an absolute path.
    for (path const& unusable : {deep, path("/nowhere"), path("")}) {
        TemporaryEnvironment other{{"XDG_RUNTIME_DIR", unusable.c_str()}};
        EXPECT_EQ(runtime_folder().take(), data.path() / fmt::format("{}-run", app_name)) << unusable;
    }

    // And where that name is too long as well, a folder in /tmp, unless another user has been there before us.
    TemporaryEnvironment none{{"XDG_RUNTIME_DIR", nullptr}, {"XDG_DATA_HOME", deep.c_str()}};
    path const shared = fmt::format("/tmp/{}-{}", app_name, geteuid());
    EXPECT_EQ(runtime_folder().take(), shared);
    // Changing the owner stands in for another user who took the name first; closed_folder() must
    // then fail rather than use it.
    if (chown(shared.c_str(), 1000, 1000) == 0) {  // else there is no second user
        EXPECT_FALSE(runtime_folder().ok());
    }
    std::filesystem::remove(shared);
    // The link leads to a folder of ours, yet it must be refused, since the link itself isn't a
    // folder.
    std::filesystem::create_symlink(session.path(), shared);
    EXPECT_FALSE(runtime_folder().ok());
}

TEST(Folders, AreMadeForUsAlone) {
    TemporaryFolder folder;
    auto home = folder.path() / "a" / "b";
    ASSERT_TRUE(make_private_folder(home).ok());
    EXPECT_EQ(permissions(home), 0700);
    EXPECT_EQ(permissions(home.parent_path()), 0700);

    // Opens the folder to others, to see that a second call closes an existing one.
    chmod(home.c_str(), 0755);
    ASSERT_TRUE(make_private_folder(home).ok());
    EXPECT_EQ(permissions(home), 0700);

    // The first name exists but is a file. The second lies below a file, which gives ENOTDIR, so
    // no folder above it is attempted.
    EXPECT_FALSE(make_private_folder("/proc/self/stat").ok());
    EXPECT_FALSE(make_private_folder("/proc/self/stat/a").ok());
}

TEST(User, PrefersLanguages) {
    struct Case {
        char const *language, *lc_all, *lc_messages, *lang;
        std::vector<std::string> expected;
    };
    // The rows expect LANGUAGE first, then the locale, with encodings and modifiers cut off,
    // repeated names dropped and "en" added at the end if it is missing. In the third row C and
    // POSIX stand for English, which appears once; in the fourth, LC_MESSAGES puts it before the
    // language of LANG.
    for (auto const& [language, lc_all, lc_messages, lang, expected] : std::vector<Case>{
             {nullptr, nullptr, nullptr, "zh_TW.UTF-8", {"zh_TW", "en"}},
             {"de:en_GB:de", nullptr, "sr_RS@latin", "de_DE.UTF-8", {"de", "en_GB", "sr_RS", "de_DE", "en"}},
             {"", "C.UTF-8", "POSIX", "C", {"en"}},
             {nullptr, nullptr, "C", "de_DE.UTF-8", {"en", "de_DE"}},
             {nullptr, nullptr, nullptr, nullptr, {"en"}},
         }) {
        TemporaryEnvironment named{
            {"LANGUAGE", language}, {"LC_ALL", lc_all}, {"LC_MESSAGES", lc_messages}, {"LANG", lang}};
        EXPECT_EQ(ui_languages(), expected);
    }
}

}  // namespace
}  // namespace tolmo
