/*
 * Repairs a table of texts, and checks that an invalid byte is found exactly when the repair
 * changes something.
 */
#include "base/utf8.h"

#include <gtest/gtest.h>

namespace tolmo {
namespace {

TEST(Utf8, RepairsEachInvalidSequenceOnce) {
    struct Case {
        std::string_view bytes, text;
    };
    // A cut character is replaced once, as F0 9F 87 shows. In E0 9F BF the second byte is already
    // refused, and neither 9F nor BF can start a character, which makes three replacements.
    for (auto const& [bytes, text] : std::initializer_list<Case>{
             {"", ""},
             {"plain ASCII of some length", "plain ASCII of some length"},
             {"香港 🇭🇰 \u07FF\uFFFF\U0010FFFF", "香港 🇭🇰 \u07FF\uFFFF\U0010FFFF"},
             {"caf\xE9 au lait", "caf\uFFFD au lait"},
             {"cut \xF0\x9F\x87", "cut \uFFFD"},
             {"\xC0\xAF overlong", "\uFFFD\uFFFD overlong"},
             {"\xE0\x9F\xBF", "\uFFFD\uFFFD\uFFFD"},
             {"\xED\xA0\x80 surrogate", "\uFFFD\uFFFD\uFFFD surrogate"},
             {"\xF4\x90\x80\x80 beyond", "\uFFFD\uFFFD\uFFFD\uFFFD beyond"},
             {"\xE6\x97\xE6\x97\xA5", "\uFFFD日"},
         }) {
        EXPECT_EQ(repair_utf8(bytes), text);
        EXPECT_EQ(find_invalid_utf8(bytes).has_value(), bytes != text) << text;
    }
}

}  // namespace
}  // namespace tolmo
