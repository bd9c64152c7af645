/*
 * Compares encoded and decoded texts with written-out results, among them broken codes and empty
 * names and values.
 */
#include "http/encoding.h"

#include <gmock/gmock.h>

namespace tolmo::http {
namespace {

using testing::ElementsAre;
using testing::Pair;

TEST(Encoding, KeepsNamesWithinTheirPlace) {
    EXPECT_EQ(percent_encode("HK-01 a/b%.."), "HK%2D01%20a%2Fb%25%2E%2E");
    // Two flags of two code points each, with four UTF-8 bytes per code point, make sixteen bytes
    // in the text but the compiler sees only bytes, each of which needs a code.
    EXPECT_EQ(percent_encode("🇭🇰"), "%F0%9F%87%AD%F0%9F%87%B0");
    EXPECT_EQ(percent_encode("0a1b-x/..", "-._~"), "0a1b-x%2F..");
    EXPECT_EQ(form_encode("http://a/?b=c d*~+"), "http%3A%2F%2Fa%2F%3Fb%3Dc+d*%7E%2B");
}

TEST(Encoding, TakesTextsApartAgain) {
    EXPECT_EQ(percent_decode("a%2Fb+%e4%BD%A0%"), "a/b+你%");
    EXPECT_EQ(percent_decode("%2"), "%2");
    // A sign is no hexadecimal digit, and one digit isn't enough.
    EXPECT_EQ(percent_decode("%-1%+1%x1%1x"), "%-1%+1%x1%1x");
    EXPECT_THAT(parse_query("url=http%3A%2F%2Fa+b%2B&timeout=5000&&x&=y&url="),
                ElementsAre(Pair("url", "http://a b+"), Pair("timeout", "5000"), Pair("x", ""), Pair("", "y"),
                            Pair("url", "")));
    EXPECT_THAT(parse_query(""), ElementsAre());
}

}  // namespace
}  // namespace tolmo::http
