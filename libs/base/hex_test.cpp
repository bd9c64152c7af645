/*
 * Checks both directions of the hex conversion and its two failures.
 */
#include "base/hex.h"

#include <gmock/gmock.h>

namespace tolmo {
namespace {

TEST(Hex, PadsEachByteAndReadsBothCases) {
    EXPECT_EQ(to_hex(std::string_view("\0\x0a\xff", 3)), "000aff");
    EXPECT_EQ(*from_hex("aB0a"), "\xab\n");
    EXPECT_EQ(from_hex("0G1").failure().full(), "hex payload has an odd length");
    // "é" is two bytes in UTF-8, so it passes the length check and fails at its digits.
    for (auto const* text : {"0G", "é", "+1"})
        EXPECT_EQ(from_hex(text).failure().full(), "hex payload is malformed: invalid digit found in string");
}

}  // namespace
}  // namespace tolmo
