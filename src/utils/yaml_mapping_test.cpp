#include "utils/yaml_mapping.h"

#include <gmock/gmock.h>

#include "data/json.h"

namespace tolmo {
namespace {

using testing::ElementsAre;
using testing::StartsWith;

std::vector<std::string> notices;

std::string parse(std::string_view text) {
    notices.clear();
    auto mapping =
        parse_yaml_mapping(text, "/profiles/a.yaml", [](std::string_view key, Failure const& problem) {
            notices.push_back(fmt::format("{} {}", key, problem.full()));
        });
    return mapping.ok() ? write_json(*mapping) : mapping.failure().full();
}

TEST(YamlMapping, TakesNumericShortIdsForTexts) {
    for (auto [text, expected] : std::initializer_list<std::pair<char const*, char const*>>{
             {"{name: a, short-id: 12}", R"({"name":"a","short-id":"12"})"},
             {"a:\n- short-id: 0012\n- short-id:\t12\r\n- short-id: 1e3",
              R"({"a":[{"short-id":"0012"},{"short-id":"12"},{"short-id":"1e3"}]})"},
             {"{b: {short-id: 12ab}, a: {short-id: 12 }}",
              R"({"b":{"short-id":"12ab"},"a":{"short-id":"12"}})"},
             {"a: {short-id: 12}\nb: {short-id: 12x}", R"({"a":{"short-id":"12"},"b":{"short-id":"12x"}})"},
             // Quotes would change the text as well, so nothing is mended.
             {"short-id: 12\ntext: |\n  short-id: 12", R"({"short-id":12,"text":"short-id: 12"})"},
         })
        EXPECT_EQ(parse(text), expected) << text;
}

TEST(YamlMapping, FailsWithTheTextsThatOthersSortItBy) {
    EXPECT_EQ(parse("[1]"), "failed to transform to yaml mapping \"/profiles/a.yaml\"");
    EXPECT_EQ(parse(""), "failed to transform to yaml mapping \"/profiles/a.yaml\"");
    EXPECT_THAT(parse("<<: 1"), StartsWith("failed to apply merge \"/profiles/a.yaml\": "));
    EXPECT_EQ(parse("a: \xff"),
              "failed to read the file \"/profiles/a.yaml\": not valid UTF-8 from byte 3 on");
    EXPECT_THAT(notices, ElementsAre());
    EXPECT_THAT(parse("a: [1"), StartsWith("YAML syntax error: did not find expected"));
    EXPECT_THAT(notices,
                ElementsAre(StartsWith(
                    "config_validate::yaml_syntax_error YAML syntax error in /profiles/a.yaml: did not")));
}

}  // namespace
}  // namespace tolmo
