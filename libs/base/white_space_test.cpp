#include "base/white_space.h"

#include <gmock/gmock.h>

namespace tolmo {
namespace {

TEST(WhiteSpace, IsTrimmedAtBothEndsWhateverItsLength) {
    EXPECT_EQ(trimmed(" \u3000\t香港 \u00a0é\u2003\r\n"), "香港 \u00a0é");
    EXPECT_EQ(trimmed("\u0085 \u2028"), "");
    EXPECT_EQ(trimmed(""), "");
    // Characters that share bytes with a white space, and broken ones.
    for (std::string_view const text : {"。", "\u0100", "a \x80", "\x80\x80", "\xe3\x80"})
        EXPECT_EQ(trimmed(text), text);
}

}  // namespace
}  // namespace tolmo
