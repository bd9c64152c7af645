#include "utils/resources.h"

#include <gtest/gtest.h>

#include "tests/support/temporary_home.h"

namespace tolmo {
namespace {

TEST(Resources, AreCopiedWhenTheyAreNewer) {
    TemporaryHome home;
    TemporaryFolder shipped;
    auto ship = [&](std::string_view name) { std::ofstream(shipped.path() / name) << "shipped"; };
    auto const age = std::chrono::hours(1);
    ship("geoip.dat");
    ship("geosite.dat");
    ship("ASN.mmdb");
    home.write("geosite.dat", "old");
    last_write_time(home / "geosite.dat", last_write_time(shipped.path() / "geosite.dat") - age);
    home.write("ASN.mmdb", "updated by the core");
    last_write_time(home / "ASN.mmdb", last_write_time(shipped.path() / "ASN.mmdb") + age);
    last_write_time(shipped.path() / "geoip.dat", last_write_time(shipped.path() / "geoip.dat") - 2 * age);

    copy_shipped_resources(shipped.path(), home / "");
    EXPECT_EQ(home.read("geoip.dat"), "shipped");
    EXPECT_EQ(home.read("geosite.dat"), "shipped");
    EXPECT_EQ(home.read("ASN.mmdb"), "updated by the core");
    EXPECT_FALSE(exists(home / "Country.mmdb"));

    // A later release, which was built before the first one's file was copied.
    std::ofstream(shipped.path() / "geoip.dat") << "later";
    last_write_time(shipped.path() / "geoip.dat", last_write_time(shipped.path() / "geoip.dat") - age);
    copy_shipped_resources(shipped.path(), home / "");
    EXPECT_EQ(home.read("geoip.dat"), "later");
}

}  // namespace
}  // namespace tolmo
