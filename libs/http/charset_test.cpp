/*
 * Checks decode_text() against a table of content types and bodies, each with the UTF-8 text
 * expected of it.
 */
#include "http/charset.h"

#include <gtest/gtest.h>

namespace tolmo::http {
namespace {

using namespace std::string_literals;

// The long body fills convert()'s buffer of 16 KiB several times, the windows-1258 one needs the
// last call that empties iconv, and EBCDIC-US has no row in the table, so it counts as UTF-8.
TEST(Charset, ReadsTextAsBrowsersDo) {
    struct Case {
        std::string content_type, body, text;
    };
    for (auto const& [content_type, body, text] : std::vector<Case>{
             {"text/plain", "香港\xFF", "香港\uFFFD"},
             {"text/plain; charset=GB2312", "\xCF\xE3\xB8\xDB\x94\x39\xFC\x36", "香港😀"},
             {"text/plain; a=b;Charset=\"gbk\"", "\xCF\xE3\xB8", "香\uFFFD"},
             {"text/plain; charset=iso-8859-1", "\x80\xE9", "€é"},
             {"text/plain; charset=windows-1258", "a", "a"},
             {"text/plain; charset=gbk", "\xEF\xBB\xBF香", "香"},
             {"text/plain; charset=utf-8", "\xFF\xFE\x99\x99\x00\xDC!\0"s, "香\uFFFD!"},
             {"", "\xFE\xFF\0a"s, "a"},
             {"text/plain; charset=EBCDIC-US", "香", "香"},
             {"text/plain; charset=gbk x-gbk", "香", "香"},
             {"text/plain; charset=gbk", std::string(100'000, 'a'), std::string(100'000, 'a')},
         })
        EXPECT_EQ(decode_text({{"content-type", content_type}}, body), text) << content_type;
}

}  // namespace
}  // namespace tolmo::http
