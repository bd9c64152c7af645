/*
 * Tests how files of site lists and address databases are judged as Usable, Incomplete, Empty or
 * Damaged, and what follows for a configuration whose rules need them. The first case passes bytes
 * to look_at_geo_data; the others lay out files in a TemporaryHome, then ask about a path, a
 * folder or a whole configuration. Rules are found in the configuration and in the downloaded
 * lists that its rule-providers name. Within a case the order of writes matters, as later checks
 * build on earlier files.
 */
#include "core/validate/geo_data_files.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "base/files.h"
#include "base/replace_all.h"
#include "brask-tolmo-service-ipc/registration.h"
#include "tests/support/geo_data.h"
#include "tests/support/own_machine.h"
#include "tests/support/temporary_home.h"

namespace tolmo {
namespace {

using namespace std::string_literals;

using enum GeoDataState;

TEST(GeoDataFiles, AreListsThatBeginWithTheirNames) {
    // The 5 counts what follows it: a line feed, the 3 and the three letters of GFW. Without the
    // last byte, this list claims more than the file still has.
    auto const lists = some_lists() + "\n\5\n\3GFW";
    auto const state = [](std::string_view content) { return look_at_geo_data("geosite.dat", content); };
    EXPECT_EQ(state(lists), Usable);
    EXPECT_EQ(state(lists.substr(0, lists.size() - 1)), Damaged) << "half a download";
    // Both names have two letters, so the lengths stored in the file stay right and just the name
    // is missing.
    auto const of_iran = replace_all(some_lists(), "CN", "IR");
    EXPECT_EQ(state(of_iran), Incomplete) << "the core wants the list of China";
    EXPECT_EQ(state(of_iran + std::string(list_of_china)), Usable);
    EXPECT_EQ(state("\n<html>"), Damaged);
    EXPECT_EQ(state(""), Damaged);
    EXPECT_EQ(state(empty_geo_data("GeoSite.dat")), Empty);
    // The same bytes are judged by the file's name: whole as addresses, useless as sites.
    auto const addresses = some_lists("\1\1\1\1", '\n');
    EXPECT_EQ(state(addresses), Damaged) << "no site would be found";
    EXPECT_EQ(look_at_geo_data("GeoIP.dat", addresses), Usable);
    EXPECT_EQ(look_at_geo_data("GeoIP.dat", lists), Damaged);
    auto rotten = some_lists() + "\n\14\n\3GFW\x12\5\x12\3a.b";
    EXPECT_EQ(state(rotten), Usable);
    // The last five bytes are \x12, \3 and a.b. The first three of them become zeros, so the list
    // keeps its stated length of 12 and the fault shows only in its content.
    rotten.replace(rotten.size() - 5, 3, 3, '\0');
    EXPECT_EQ(state(rotten), Damaged) << "after a crash, the core would find nothing in this list";
    std::string many = lists;
    // Four bytes each, 800,000 in all: it is the number of lists that is refused here, not a great
    // size.
    for (int i = 0; i < 200'000; ++i) many += "\n\2\n"s + '\0';
    EXPECT_EQ(state(many), Damaged) << "the core would read them all for each list";
}

TEST(GeoDataFiles, AreUsedWithoutTheListOfChina) {
    TemporaryHome home;
    auto const of_iran = replace_all(some_lists(), "CN", "IR");
    home.write("geo-data/shared/geosite.dat.damaged", of_iran);  // where an earlier version has put it
    home.write("core/downloads/a", "GEOSITE,ir");
    home.write("core/downloads/b", "GEOSITE,cn");
    auto const list = [](char const* path) { return Mapping{{"behavior", "classical"}, {"path", path}}; };
    Mapping config{{"rule-providers", Mapping{{"a", list("downloads/a")}, {"b", list("downloads/b")}}},
                   {"rules", List::of("GEOSITE,IR,DIRECT", "GEOSITE,!CN@ads,REJECT", "RULE-SET,a,DIRECT",
                                      "RULE-SET,b,DIRECT")}};
    EXPECT_EQ(leave_out_missing_geo_data(config), std::set<std::string>{"GeoSite.dat"});
    // The rule on !CN@ads goes, and so does the set b, whose file names cn. IR is in the file, so
    // its rule and the set a stay.
    EXPECT_EQ(config["rules"], Value(List::of("GEOSITE,IR,DIRECT", "RULE-SET,a,DIRECT")));
    // The file is back under its usual name. The added list lets the core take it, though rules on
    // CN are still left out.
    EXPECT_EQ(home.read("geo-data/shared/geosite.dat"), of_iran + std::string(list_of_china));
}

TEST(GeoDataFiles, AreLookedAtAgainOnceTheyChange) {
    TemporaryHome home;
    auto const file = home / "ASN.mmdb";
    // A file that isn't there counts as Empty, not as Damaged.
    EXPECT_EQ(look_at_geo_data(file), Empty);
    home.write("ASN.mmdb", some_database());
    EXPECT_EQ(look_at_geo_data(file), Usable);
    home.write("ASN.mmdb", "<html>");
    EXPECT_EQ(look_at_geo_data(file), Damaged);
}

TEST(GeoDataFiles, AreMissedByDownloadedListsToo) {
    // This case writes into the service's own folder and deletes the service's state at its end.
    NEEDS_OWN_MACHINE;
    TemporaryHome home;
    home.write("core/downloads/a", "payload:\n- IP-ASN , 13335,no-resolve\n- GEOSITE,cn\n");
    home.write("core/downloads/b", "GEOIP.example");
    // Names after # or // are comments and must not count. The # within the quoted rule starts
    // none, so the search has to go on to GEOSITE,new behind it.
    home.write(
        "core/downloads/d",
        "- GEOSITE,!CN@ads\t# GEOSITE,gone\n//GEOIP,gone\n- 'OR,((PROCESS-NAME,C #.exe),(GEOSITE,new))'");
    home.write("core/downloads/e", "- AND,((RULE-SET,d),(NETWORK,tcp))");
    auto const service_list = service_core_home(getuid()) / "downloads/c";
    std::filesystem::create_directories(service_list.parent_path());
    ASSERT_TRUE(save_file_atomically(service_list, "IP-ASN,13335"));
    home.write("geo-data/shared/geosite.dat", some_lists());
    auto const list = [](char const* behavior, char const* path) {
        return Value(Mapping{{"type", "http"}, {"behavior", behavior}, {"path", path}});
    };
    Mapping const lists{
        {"a", list("classical", "downloads/a")}, {"b", list("classical", "downloads/b")},
        {"c", list("classical", "downloads/c")}, {"d", list("classical", "downloads/d")},
        {"e", list("classical", "downloads/e")}, {"gone", list("classical", "downloads/gone")}};
    // Not reported are b, which has no comma after GEOIP and thus no rule, and gone, which has no
    // file. The list e holds no such rule itself, but refers to d.
    EXPECT_EQ(lists_without_geo_data({{"rule-providers", lists}}),
              (ListsWithoutGeoData{{"a", {"ASN.mmdb"}},
                                   {"c", {"ASN.mmdb"}},
                                   {"d", {"GeoSite.dat"}},
                                   {"e", {"ASN.mmdb", "GeoSite.dat"}}}));
    // The same file as before, but lines of a domain list are no rules.
    EXPECT_TRUE(
        lists_without_geo_data({{"rule-providers", Mapping{{"a", list("domain", "downloads/a")}}}}).empty());
    home.write("geo-data/shared/ASN.mmdb", some_database());
    // The rule asks for new in small letters, and the list NEW satisfies it.
    home.write("geo-data/shared/geosite.dat", some_lists() + "\n\5\n\3NEW");
    EXPECT_TRUE(lists_without_geo_data({{"rule-providers", lists}}).empty());
    std::filesystem::remove_all(service_state_folder());
}

TEST(GeoDataFiles, AreSoonFoundToBeMissedByOneLongLine) {
    TemporaryHome home;
    std::string line = "#";
    // Four million bytes in one comment. A search that went through the rest of the line again at
    // each name would take far too long.
    for (int i = 0; i < 500'000; ++i) line += "geosite,";
    auto const begun = std::clock();
    Mapping const set{{"behavior", "classical"}, {"payload", List::of("DOMAIN,a", line)}};
    EXPECT_TRUE(lists_without_geo_data({{"rule-providers", Mapping{{"a", set}}}}).empty());
    EXPECT_LT(std::clock() - begun, 5 * CLOCKS_PER_SEC);
}

TEST(GeoDataFiles, AreFoundAsTheCoreFindsThem) {
    TemporaryHome home;
    // With no file there, the answer is the name under which one would be expected.
    EXPECT_EQ(find_geo_data(home / "", geo_data::addresses), home / "geoip.metadb");
    home.write("geoip.metadb", "x");
    home.write("country.MMDB", "x");
    // A folder of a fitting name must be passed over for the file beside it.
    create_directories(home / "GeoSite.dat");
    home.write("geosite.dat", "x");
    EXPECT_EQ(find_geo_data(home / "", geo_data::addresses), home / "country.MMDB");
    EXPECT_EQ(find_geo_data(home / "", geo_data::sites), home / "geosite.dat");
}

}  // namespace
}  // namespace tolmo
