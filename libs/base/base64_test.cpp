/*
 * Checks the round trip for lengths from 0 to 259, and that malformed texts are refused.
 */
#include "base/base64.h"

#include <gtest/gtest.h>

namespace tolmo {
namespace {

TEST(Base64, GivesEveryLengthBack) {
    EXPECT_EQ(to_base64("hello"), "aGVsbG8=");
    std::string bytes;
    for (int i = 0; i < 260; ++i, bytes += static_cast<char>(i * 7))
        ASSERT_EQ(*from_base64(to_base64(bytes)), bytes);
}

TEST(Base64, RefusesWhatIsNoBase64) {
    // In "aGVsbG9=" and "QR==" only the leftover bits are wrong.
    for (auto text :
         {"aGVsbG8", "aGVsbG9=", "aGV=bG8=", "aG==bG8=", "a===", "====", "aGVs bG8=", "QR==", "aGVsbG8=\n"})
        EXPECT_FALSE(from_base64(text)) << text;
}

}  // namespace
}  // namespace tolmo
