/*
 * Checks the shape of random UUIDs, and which spellings are read or refused.
 */
#include "base/uuid.h"

#include <gmock/gmock.h>

namespace tolmo {
namespace {

TEST(Uuid, IsRandomAndSaysSo) {
    EXPECT_THAT(random_uuid(),
                testing::MatchesRegex("[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}"));
    // With 122 random bits, two equal ones are not to be expected.
    EXPECT_NE(random_uuid(), random_uuid());
}

TEST(Uuid, IsReadInFourSpellings) {
    std::string const uuid = "f81d4fae-7dec-41d0-a765-00a0c91e6bf6";
    for (auto text :
         {"f81d4fae7dec41d0a76500a0c91e6bf6", "F81D4FAE-7dec-41d0-a765-00a0c91e6bf6",
          "{f81d4fae-7dec-41d0-a765-00a0c91e6bf6}", "urn:uuid:f81d4fae-7dec-41d0-a765-00a0c91e6bf6"})
        EXPECT_EQ(parse_uuid(text).value_or("refused"), uuid) << text;
    // Among these are one digit too few, a first hyphen one place too late, and braces around
    // digits without hyphens.
    for (auto text : {"", "{}", "x81d4fae7dec41d0a76500a0c91e6bf6", "f81d4fae-7dec-41d0-a765-00a0c91e6bf",
                      "f81d4fae7-dec-41d0-a765-00a0c91e6bf6", "{f81d4fae7dec41d0a76500a0c91e6bf6}"})
        EXPECT_FALSE(parse_uuid(text)) << text;
}

}  // namespace
}  // namespace tolmo
