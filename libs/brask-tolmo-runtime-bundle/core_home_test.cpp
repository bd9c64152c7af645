/*
 * Checks, on temporary folders, which entries remove_unusable_files() deletes from the folder in
 * which the core runs and which it leaves alone. One test puts folders where files belong and
 * allows few open files; the other makes the call as a user who can't list the folder to be
 * removed. Both change a property of the whole process and set it back before they check.
 */
#include "brask-tolmo-runtime-bundle/core_home.h"

#include <gtest/gtest.h>

#include <fstream>

#include <sys/fsuid.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include "tests/support/temporary_folder.h"

namespace tolmo {
namespace {

TEST(CoreHome, LosesFoldersInThePlacesOfTheCoresFiles) {
    TemporaryFolder const home;
    std::vector<std::string> const misplaced{"GeoIP.dat", "geosite.DAT", "cache.db"};
    // Only the top level counts: "rules/GeoIP.dat" bears a file's name but stays, while
    // "geosite.DAT" above goes in spite of its capitals.
    std::vector<std::string> const others{"tailscale", "state", "rules/GeoIP.dat"};
    for (auto const* names : {&misplaced, &others})
        for (auto const& name : *names) std::filesystem::create_directories(home.path() / name / "x");
    std::string deep = "geoip.metadb";  // more levels than files that we may open
    for (int i = 0; i < 200; ++i) deep += "/a";
    std::filesystem::create_directories(home.path() / deep);
    std::ofstream(home.path() / "ASN.mmdb");

    rlimit limit{}, low{};
    getrlimit(RLIMIT_NOFILE, &limit);
    // With 100 descriptors for some 200 levels, a removal that keeps one open per level would
    // fail. The hard limit stays, so that the old soft limit can be restored.
    low = {.rlim_cur = 100, .rlim_max = limit.rlim_max};
    setrlimit(RLIMIT_NOFILE, &low);
    remove_unusable_files(home.path());
    setrlimit(RLIMIT_NOFILE, &limit);
    EXPECT_FALSE(exists(home.path() / "geoip.metadb"));
    for (auto const& name : misplaced) EXPECT_FALSE(exists(home.path() / name)) << name;
    for (auto const& name : others) EXPECT_TRUE(exists(home.path() / name / "x")) << name;
    EXPECT_TRUE(exists(home.path() / "ASN.mmdb"));
    remove_unusable_files(home.path() / "gone");
}

// A tar archive can bring a folder into which the core may write, but not look.
TEST(CoreHome, LosesAnUnreadableDashboard) {
    TemporaryFolder const home;
    auto const folder = home.path() / "downloadUI.tmp";
    std::filesystem::create_directories(folder / "a/b/c");
    std::ofstream(folder / "a/b/c/index.html");
    constexpr uid_t user = 12345;  // root may look into any folder
    for (auto const& place : {home.path(), folder, folder / "a", folder / "a/b", folder / "a/b/c"}) {
        if (chown(place.c_str(), user, user) != 0) GTEST_SKIP() << "needs root";
        // 0300 lets the owner write and enter, but not list, so the removal has to change the mode
        // first.
        if (place != home.path()) chmod(place.c_str(), 0300);
    }
    // Only file access becomes the user's. The effective uid stays root's, which is what allows
    // the way back below.
    setfsuid(user);
    remove_unusable_files(home.path());
    setfsuid(geteuid());
    EXPECT_FALSE(exists(folder));
}

}  // namespace
}  // namespace tolmo
