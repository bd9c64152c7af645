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
    std::vector<std::string> const others{"tailscale", "state", "rules/GeoIP.dat"};
    for (auto const* names : {&misplaced, &others})
        for (auto const& name : *names) std::filesystem::create_directories(home.path() / name / "x");
    std::string deep = "geoip.metadb";  // more levels than files that we may open
    for (int i = 0; i < 200; ++i) deep += "/a";
    std::filesystem::create_directories(home.path() / deep);
    std::ofstream(home.path() / "ASN.mmdb");

    rlimit limit{}, low{};
    getrlimit(RLIMIT_NOFILE, &limit);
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

// A full disk cuts it off as the core makes it.
TEST(CoreHome, LosesACacheThatLacksPages) {
    TemporaryFolder const home;
    auto const cache = home.path() / "cache.db";
    std::uint32_t const page = getpagesize();
    constexpr std::uint64_t free_list = 2, root = 3, pages = 4;
    struct {
        std::uint32_t header[4]{}, magic = 0xED0CDAED, version = 2, page_size = getpagesize(), flags = 0;
        std::uint64_t places[4]{root, 0, free_list, pages}, change = 0;
    } first;
    auto const is_kept_with = [&](std::uint64_t size, std::uint64_t root_says) {
        std::ofstream file(cache, std::ios::binary);
        auto const write = [&](std::uint64_t at, auto const& value) {
            file.seekp(at).write(reinterpret_cast<char const*>(&value), sizeof value);
        };
        for (first.change = 0; first.change < 2; ++first.change) write(first.change * page, first);
        write(free_list * page, free_list);
        write(root * page, root_says);
        file.close();
        resize_file(cache, size);
        remove_unusable_files(home.path());
        return exists(cache);
    };
    EXPECT_TRUE(is_kept_with(pages * page, root));
    EXPECT_FALSE(is_kept_with(pages * page, 0));
    for (std::uint32_t present = 1; present < pages; ++present)
        EXPECT_FALSE(is_kept_with(present * page, root));
    first.magic = 0;  // the core makes another
    EXPECT_TRUE(is_kept_with(page, root));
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
        if (place != home.path()) chmod(place.c_str(), 0300);
    }
    setfsuid(user);
    remove_unusable_files(home.path());
    setfsuid(geteuid());
    EXPECT_FALSE(exists(folder));
}

}  // namespace
}  // namespace tolmo
