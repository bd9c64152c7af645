#include "base/random.h"

#include <map>

#include <gtest/gtest.h>

namespace tolmo {
namespace {

TEST(Random, DrawsEveryCharacterEquallyOften) {
    std::string const alphabet = "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
    std::map<char, int> counts;
    for (char letter : random_text(620'000, alphabet)) ++counts[letter];
    EXPECT_EQ(counts.size(), alphabet.size());
    // 10,000 each, give or take seven standard deviations; drawing with a remainder gives 12,000 to some.
    for (auto [letter, count] : counts) EXPECT_NEAR(count, 10'000, 700) << letter;
}

}  // namespace
}  // namespace tolmo
