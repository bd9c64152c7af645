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

TEST(CoreOutput, IsShortAndStillNamesTheFault) {
    auto const is_readable = SizeIs(testing::Lt(20'000u));
    // Names come from profiles. Masking such a text once took minutes.
    for (std::string_view part : {"http:// ", "http://\"", " `` into ", "香", "\xff", "a"}) {
        SCOPED_TRACE(part);
        auto const name = repeated((1 << 20) / part.size(), part);
        EXPECT_THAT(readable_core_output(fmt::format("start\nproxy 0: '{}' lacks a password\nend\n", name)),
                    AllOf(is_readable, StartsWith("start\nproxy 0: '"), HasSubstr("…"),
                          EndsWith("' lacks a password\nend\n")));
    }
    EXPECT_THAT(readable_core_output("first\n" + repeated(100'000, "warning\n") + "last"),
                AllOf(is_readable, StartsWith("first\n"), EndsWith("\nlast")));
}

TEST(CoreOutput, IsTextWithoutSecrets) {
    EXPECT_EQ(readable_core_output("a\xff\n\nGet \"https://a/?token=hush\": EOF"),
              "a\uFFFD\n\nGet \"https://a/?token=***\": EOF");
    EXPECT_EQ(readable_core_output(
                  "1: cannot unmarshal !!str `me: `hu` into []string\\n2: cannot unmarshal !!map into int"
                  "\\n3: cannot unmarshal !!int `7` into []string"),
              "1: cannot unmarshal !!str `*******` into []string\\n2: cannot unmarshal !!map into int"
              "\\n3: cannot unmarshal !!int `*` into []string");
    EXPECT_EQ(readable_core_output(""), "");
}

}  // namespace
}  // namespace tolmo
