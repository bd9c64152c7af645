/*
 * Feeds NUL, control characters, invalid bytes and overlong names through the label and markup
 * functions.
 */
#include "shell/gtk/bus_text.h"

#include <gtest/gtest.h>

namespace tolmo {
namespace {

using namespace std::string_view_literals;

TEST(BusText, ShowsAnyBytesAsText) {
    EXPECT_EQ(menu_label("a_b\0c\n<&>\xff🇭🇰"sv), "a__b c <&>�🇭🇰");
    EXPECT_EQ(menu_label("a_b_c", true), "_a_b_c");
    EXPECT_EQ(markup_lines("R&D\n<b>_\0"sv), "R&amp;D\n&lt;b&gt;_ ");
    std::string long_name;
    for (int i = 0; i < 4000; ++i) long_name += "港";
    auto const label = menu_label(long_name + " | 80ms");
    // About 100 characters of three bytes each make some 300 bytes; uncut, the name has 12000.
    EXPECT_LT(label.size(), 500u);
    EXPECT_TRUE(label.starts_with("港") && label.contains("港…港") && label.ends_with("港 | 80ms"));
}

}  // namespace
}  // namespace tolmo
