#include "core/validate/geo_data_files.h"

#include <gtest/gtest.h>

#include "tests/support/temporary_home.h"

namespace tolmo {
namespace {

TEST(GeoDataFiles, AreUsableIfTheCoreCanReadThem) {
    TemporaryHome home;
    auto const is_usable = [&](std::string const& name, std::string_view content) {
        home.write(name, content);
        return is_usable_geo_data(home / name);
    };
    std::string const lists =
        "\n\6\n\2CN\x12" + std::string(1, '\0') + "\n\7\n\3GFW\x12" + std::string(1, '\0');
    EXPECT_TRUE(is_usable("geosite.dat", lists));
    EXPECT_FALSE(is_usable("geosite.dat", lists.substr(0, lists.size() - 1))) << "half a download";
    EXPECT_FALSE(is_usable("geosite.dat", lists.substr(8))) << "the core wants the list of China";
    EXPECT_FALSE(is_usable("geosite.dat", "\n<html>"));
    EXPECT_FALSE(is_usable("geosite.dat", ""));
    EXPECT_TRUE(is_usable("ASN.mmdb", fmt::format("{:200000}{}", "", "\xAB\xCD\xEFMaxMind.com...")));
    EXPECT_FALSE(is_usable("ASN.mmdb", "<html>"));
    EXPECT_FALSE(is_usable_geo_data(home / "gone.dat"));
}

TEST(GeoDataFiles, AreFoundAsTheCoreFindsThem) {
    TemporaryHome home;
    EXPECT_EQ(find_geo_data(home / "", geo_data::addresses), home / "geoip.metadb");
    home.write("geoip.metadb", "x");
    home.write("country.MMDB", "x");
    create_directories(home / "GeoSite.dat");
    home.write("geosite.dat", "x");
    EXPECT_EQ(find_geo_data(home / "", geo_data::addresses), home / "country.MMDB");
    EXPECT_EQ(find_geo_data(home / "", geo_data::sites), home / "geosite.dat");
}

}  // namespace
}  // namespace tolmo
