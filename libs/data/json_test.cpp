/*
 * Pins down how JSON is read, written and refused, mostly by sending a text through both
 * directions with `again`. Failures become strings that start with "failure: ", so the same
 * matchers serve for results and for error messages.
 */
#include "data/json.h"

#include <gmock/gmock.h>

namespace tolmo {
namespace {

std::string again(std::string_view json) {
    auto value = read_json(json);
    return value.ok() ? write_json(*value) : "failure: " + value.failure().full();
}

TEST(Json, ComesBackAsItWas) {
    // Some numbers lie at the edges of their forms: 18446744073709551615 is the largest unsigned
    // 64-bit integer, 5e-324 the smallest positive double, and 1e16 the first size that is written
    // with an exponent.
    for (std::string text : {R"({"b":[1,-2,2.5,1e300,true,null,{}],"a":"🇭🇰 \"x\" \n\u0001"})", "[]", "\"\"",
                             "18446744073709551615", "1.0", "1.8446744467440738e22", "5e-324", "0.00001",
                             "1234567890123456.0", "1e16"})
        EXPECT_EQ(again(text), text);
    EXPECT_EQ(again(R"( {"a" : 1, "b" : 2, "a" : 3, "\ud83c\uddedx": "\u0041b\tc"} )"),
              R"({"a":3,"b":2,"🇭x":"Ab\tc"})");
}

// \xff can't begin a character and \xe9\xa6 is one that is cut short, so two replacement
// characters come out, not three.
TEST(Json, RepairsWhatIsNoText) { EXPECT_EQ(write_json(Value("a\xff\xe9\xa6z")), "\"a\uFFFD\uFFFDz\""); }

TEST(Json, RefusesWhatIsBroken) {
    EXPECT_THAT(again("{\"a\":\n 1x}"), testing::HasSubstr("at line 2 column 3"));
    for (std::string text : {"", "[1", "{} x", "\"\xff\"", "[01]", "'a'", "1e400"})
        EXPECT_THAT(again(text), testing::StartsWith("failure: ")) << text;
    EXPECT_THAT(again(std::string(100'000, '[')), testing::StartsWith("failure: "));
}

TEST(Json, SaysWhatIsWrong) {
    // The column is that of the first character after blanks: in `{"a\"" 1}` the `1` is the
    // eighth.
    for (auto [text, problem] : std::initializer_list<std::pair<char const*, char const*>>{
             {" ", "EOF while parsing a value at line 1 column 2"},
             {"{", "EOF while parsing an object"},
             {"{\"a\"", "EOF while parsing an object"},
             {"{\"a\":", "EOF while parsing a value"},
             {"{\"a\": [1, {}", "EOF while parsing a list"},
             {"[\"a\\\"", "EOF while parsing a string"},
             {"tru", "EOF while parsing a value"},
             {"{\"a\":1,\n}", "trailing comma at line 2 column 1"},
             {"[1,]", "trailing comma at line 1 column 4"},
             {"{a:1}", "key must be a string"},
             {"{\"a\\\"\" 1}", "expected `:` at line 1 column 8"},
             {"{\"a\":}", "expected value"},
             {"{\"a\":1 \"b\":2}", "expected `,` or `}`"},
             {"[1 2]", "expected `,` or `]`"},
             {"[1] 2", "trailing characters"},
         })
        EXPECT_THAT(again(text), testing::StartsWith(fmt::format("failure: {}", problem))) << text;
}

TEST(Json, FormOfAYamlTree) {
    // The keys 1 and "1" are the same in JSON, and the later one, "text", wins. Infinity has no
    // JSON form and becomes null.
    Value inner =
        Mapping{{"b", HUGE_VAL}, {"a", Value::tagged("!x", 1)}, {1, "number"}, {"1", "text"}, {true, 2.0}};
    auto const form = json_form(List::of(inner)).take();
    EXPECT_EQ(write_json(form), R"([{"b":null,"a":{"!x":1},"1":"text","true":2.0}])");
    EXPECT_EQ(write_json(with_sorted_keys(form)), R"([{"1":"text","a":{"!x":1},"b":null,"true":2.0}])");
    EXPECT_EQ(write_json(json_form(Mapping{{"a", 1}, {"c", List::of(2, HUGE_VAL)}, {"b", 3}}).take()),
              R"({"a":1,"c":[2,null],"b":3})");
    EXPECT_EQ(json_form(Mapping{{Value(), 1}}).failure().message(), "key must be a string");
}

}  // namespace
}  // namespace tolmo
