/*
 * Checks readable_core_output from outside, by whole strings: that huge output gets short but
 * keeps its beginning and end, that broken UTF-8 and secrets are replaced, and that values quoted
 * in a fault are masked while the words that explain it stay. The cases also pin what must not be
 * masked.
 */
#include "platform/core_output.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace tolmo {
namespace {

using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::SizeIs;
using testing::StartsWith;

std::string repeated(std::size_t count, std::string_view text) {
    std::string all;
    while (count-- > 0) all += text;
    return all;
}

// The parts are the very patterns that the masking searches for, repeated, so a search that starts
// over at each match would show here as a test that hardly ends.
TEST(CoreOutput, IsShortAndStillNamesTheFault) {
    auto const is_readable = SizeIs(testing::Lt(20'000u));
    // Names come from profiles. Masking such a text once took minutes.
    for (std::string_view part :
         {"http:// ", "http://\"", " `` into ", "proxy 1: ", "proxy 1", "strconv.", "香", "\xff", "a"}) {
        SCOPED_TRACE(part);
        // About 1 MiB whatever the part's length: "proxy 1" has 7 bytes and is repeated 149796
        // times.
        auto const name = repeated((1 << 20) / part.size(), part);
        EXPECT_THAT(readable_core_output(fmt::format("start\nproxy '{}' lacks a password\nend\n", name)),
                    AllOf(is_readable, StartsWith("start\nproxy '"), HasSubstr("…"),
                          EndsWith("' lacks a password\nend\n")));
    }
    // Here each line is short, so only the limit for the whole output can shorten it.
    EXPECT_THAT(readable_core_output("first\n" + repeated(100'000, "warning\n") + "last"),
                AllOf(is_readable, StartsWith("first\n"), EndsWith("\nlast")));
}

TEST(CoreOutput, IsTextWithoutSecrets) {
    // The empty line between the two others has to survive the split into lines.
    EXPECT_EQ(readable_core_output("a\xff\n\nGet \"https://a/?token=hush\": EOF"),
              "a\uFFFD\n\nGet \"https://a/?token=***\": EOF");
    // The first value holds a backquote itself. Masking starts at the earliest opening quote, so
    // all 7 bytes of "me: `hu" become asterisks. The second fault quotes nothing and stays.
    EXPECT_EQ(readable_core_output(
                  "1: cannot unmarshal !!str `me: `hu` into []string\\n2: cannot unmarshal !!map into int"
                  "\\n3: cannot unmarshal !!int `7` into []string"),
              "1: cannot unmarshal !!str `*******` into []string\\n2: cannot unmarshal !!map into int"
              "\\n3: cannot unmarshal !!int `*` into []string");
    EXPECT_EQ(readable_core_output(""), "");
}

TEST(CoreOutput, DoesNotQuoteWhatIsInAWrongPlace) {
    // In the first case the value contains an escaped quote, so the mask must reach to the last
    // quote but spare the one that closes msg. "next 1" stays, as a fault affects its own line
    // only. "hush1" is masked for its digit, where "protocol" may name a type. "proxy [HK 01]" has
    // no number after "proxy", so nothing counts as refused.
    std::pair<std::string_view, std::string_view> const cases[] = {
        {R"(msg="proxy 10: cannot parse 'port' as int: strconv.ParseInt: parsing \"hu \\\" sh\": invalid syntax")",
         R"(msg="proxy 10: cannot parse 'port' as int: strconv.ParseInt: parsing ***: invalid syntax")"},
        {"[Provider] a1 pull error: proxy 0 error: ss b:1 cipher: hush initialize error: unknown method: "
         "hush",
         "[Provider] a1 pull error: proxy 0 error: ss *** cipher: *** initialize error: unknown method: ***"},
        {"G: cannot parse 'interval' as int: strconv.ParseInt: parsing \"1\": value out of range",
         "G: cannot parse 'interval' as int: strconv.ParseInt: parsing ***: value out of range"},
        {"msg=\"proxy 0: Obfs hush1 not supported\"\nnext 1",
         "msg=\"proxy 0: Obfs *** not supported\"\nnext 1"},
        {"proxy 0: open /core/hush: no such file", "proxy 0: open ***: no such file"},
        {"proxy 0: unsupport proxy type: hush1", "proxy 0: unsupport proxy type: ***"},
        {"proxy 0: unsupport proxy type: protocol", "proxy 0: unsupport proxy type: protocol"},
        {"p error: invalid age-secret-key: error at line 1: unknown identity type: \"hush\"",
         "p error: invalid age-secret-key: error at line ***: unknown identity type: ***"},
        {"msg=\"yaml: unknown anchor 'hush' referenced\"", "msg=\"yaml: unknown anchor *** referenced\""},
        {"proxy 0: 'a1' has unset fields: password", "proxy 0: 'a1' has unset fields: password"},
        {"proxy [HK 01] not found: HK 01", "proxy [HK 01] not found: HK 01"},
    };
    for (auto const& [said, expected] : cases) EXPECT_EQ(readable_core_output(said), expected);
}

}  // namespace
}  // namespace tolmo
