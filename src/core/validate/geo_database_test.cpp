/*
 * Tests the check of address databases with small files that are changed in one spot. with_record
 * swaps the record and the kind in a whole database, so that a case shows which form of record
 * each kind allows. The last test uses records that are short to write but would take very long,
 * or much memory, to read in full.
 */
#include "core/validate/geo_database.h"

#include <gtest/gtest.h>

#include "base/replace_all.h"
#include "tests/support/geo_data.h"

namespace tolmo {
namespace {

using namespace std::string_literals;
using enum GeoDataState;

// The first record, in place of a country's name.
GeoDataState with_record(std::string const& record, std::string const& kind = "Meta-geoip0") {
    auto database = some_database("cn");
    // The byte before the name is 0x40 plus its length, 0x4B for the 11 letters of Meta-geoip0,
    // and has to change along with it.
    database =
        replace_all(std::move(database), "\x4BMeta-geoip0", static_cast<char>(0x40 + kind.size()) + kind);
    return look_at_geo_database(replace_all(std::move(database), "\x42"s + "cn", record));
}

TEST(GeoDatabase, IsUsableIfTheCoreCanLookUpEachAddress) {
    EXPECT_EQ(look_at_geo_database(some_database()), Usable);
    EXPECT_EQ(look_at_geo_database(empty_geo_database("GeoLite2-ASN")), Empty);
    // A list of two texts, which this kind allows beside a single text.
    EXPECT_EQ(with_record("\2\4\x42"
                          "cn\x42us"),
              Usable);
    EXPECT_EQ(with_record("\xE1\x43"
                          "asn\xC1\5",
                          "GeoLite2-ASN"),
              Usable);

    EXPECT_EQ(look_at_geo_database("<html>"), Damaged);
    EXPECT_EQ(look_at_geo_database("\xAB\xCD\xEFMaxMind.com"), Damaged);
    auto const whole = some_database();
    // No shorter part of the file may pass, wherever a download was broken off.
    for (std::size_t size = 0; size < whole.size(); ++size)
        EXPECT_EQ(look_at_geo_database(whole.substr(0, size)), Damaged) << size;
    // The file now claims 64 nodes where it has one.
    EXPECT_EQ(look_at_geo_database(replace_all(whole, "node_count\xC1\1", "node_count\xC1\x40")), Damaged);
    // Both places of the first node become 0, which would lead back to that node.
    EXPECT_EQ(look_at_geo_database(std::string(6, '\0') + whole.substr(6)), Damaged)
        << "after a crash, the core would find no address";
    EXPECT_EQ(with_record("\xC1\5"), Damaged) << "a number ends the core";
    EXPECT_EQ(with_record("\1\4\xC1\5"), Damaged) << "and so does one in a list";
    EXPECT_EQ(with_record("\x82"
                          "cn"),
              Damaged)
        << "and bytes in place of a text";
    EXPECT_EQ(with_record("\x5F\xFF\xFF\xFF"), Damaged) << "longer than the file";
    EXPECT_EQ(with_record("\xE1\x43"
                          "asn\x43"
                          "AS1",
                          "ipinfo generic_asn_free.mmdb"),
              Damaged);
}

TEST(GeoDatabase, TakesNoLongerThanItsSizeAllows) {
    EXPECT_EQ(with_record("\x20"s + '\0'), Damaged) << "a pointer to itself";
    // Each list holds the next one eight times.
    std::string lists;
    for (int i = 1; i <= 12; ++i) {
        lists += "\x08\4"s;
        // A list takes 2 + 8 * 2 = 18 bytes, so list i points to the next one at 18 * i. Read in
        // full, that would be 8 to the power of 12 values. A pointer and its target take a level
        // each, so the limit is passed within the ninth list.
        for (int n = 0; n < 8; ++n) lists += "\x20"s + static_cast<char>(18 * i);
    }
    EXPECT_EQ(with_record(lists + "\x41x"), Damaged);
    // A list of a thousand pointers to a text of 16 MB.
    std::string pointers = "\x1E\4\x02\xCB"s;
    // Each points to 0x138C = 5004, behind the 4 bytes of the list's head and 1000 pointers of 5
    // bytes. The text there exceeds the allowance for one record, so the first pointer already
    // ends the reading.
    for (int n = 0; n < 1000; ++n) pointers += "\x38\0\0\x13\x8C"s;
    EXPECT_EQ(with_record(pointers + "\x5F\xFE\0\0"s + std::string(65821 + 0xFE0000, 'x')), Damaged);
}

}  // namespace
}  // namespace tolmo
