/*
 * Checks the YAML reader and writer through their public functions, often by turning what was read
 * into JSON and comparing strings. Reading is tested both by plain rules and by the core's, which
 * differ: `0123` is text to `read_yaml` and 83 to `read_core_yaml`. Other tests write values and
 * read them back, feed in texts that would grow or nest too far, and apply merge keys.
 */
#include "data/yaml.h"

#include <gmock/gmock.h>

#include "data/json.h"

namespace tolmo {
namespace {

using testing::StartsWith;

std::string repeat(std::string_view text, std::size_t times) {
    std::string all;
    while (times-- > 0) all += text;
    return all;
}

// A failure becomes text with a prefix, so that one comparison can expect either a value or a
// failure.
std::string as_json(std::string_view yaml) {
    auto value = read_yaml(yaml);
    return value.ok() ? write_json(*value) : "failure: " + value.failure().full();
}

// The expected JSON shows the kind as well: `1e3` is a double and ends in `.0`, while `0123` has
// quotes because it is text. A lone `-` is no scalar but a list with one null.
TEST(Yaml, ReadsPlainScalarsByTheirKind) {
    for (auto [plain, expected] : std::initializer_list<std::pair<char const*, char const*>>{
             {"", "null"},
             {"~", "null"},
             {"NULL", "null"},
             {"nil", "\"nil\""},
             {"True", "true"},
             {"yes", "\"yes\""},
             {"12", "12"},
             {"-0x1F", "-31"},
             {"+0o17", "15"},
             {"0b101", "5"},
             {"0123", "\"0123\""},
             {"1e3", "1000.0"},
             {".5", "0.5"},
             {"5.", "5.0"},
             {"1.2.3", "\"1.2.3\""},
             {"1_000", "\"1_000\""},
             {"-", "[null]"},
             {"+", "\"+\""},
             {"0x", "\"0x\""},
             {"18446744073709551615", "18446744073709551615"},
             {"2025-01-02", "\"2025-01-02\""},
             {"18446744073709551616", "\"18446744073709551616\""},
             {"-9223372036854775808", "-9223372036854775808"},
             {"infinity", "\"infinity\""},
             {"nan", "\"nan\""},
             {"1e999", "\"1e999\""},
         })
        EXPECT_EQ(as_json(plain), expected) << plain;
}

TEST(Yaml, WhatIsWrittenReadsBack) {
    // YAML allows a key without `?` at most 1024 characters, so this one needs the explicit form.
    std::string long_key(1500, 'k');
    Mapping all{{"empty", ""},
                {"list", List::of(List::of(1, 2), List(), Mapping(), Mapping{{"a", 1}, {"b", List::of(1)}})},
                {"tagged", Value::tagged("!x", Mapping{{"a", 1}})},
                {long_key, long_key},
                {Value(List::of(1)), Value()},
                {"odd tags", List::of(Value::tagged("!a!b", 1), Value::tagged("!a, %é", 1))},
                {"tags", List::of(Value::tagged("!x", List::of(1)), Value::tagged("!y", 1))},
                {Value(), 1},
                {true, 1.0},
                {2, 1e300}};
    Mapping node{{"numbers", List::of(1.5, Value())}};
    // Texts that look like another kind, hold marks of YAML syntax, or have blanks, line breaks or
    // control characters at awkward places. Each is tried as a key and a value in both mappings,
    // and as a whole document.
    for (auto text : {"null",       "~",      "true",   "12",    "0123",         "1e3",          ".inf",
                      "-",          "- a",    "a: b",   "a #b",  "#a",           "a:",           ":a",
                      "?",          " a",     "a ",     "'a'",   "\"a\"",        "a\nb",         "a\nb\n\n",
                      "\n\n a",     "\ta\nb", "a\t\nb", "₨%TAG", "1_000",        "a\n",          "\n",
                      " a\nb",      "a \nb",  "\ta",    "a\tb",  "\x01",         "\x7f",         "\xc2\x85",
                      "🇭🇰 香港 01", "<<",     "=",      "---",   "--- a",        "...",          "&a",
                      "*a",         "!a",     "%a",     "@a",    "`a",           "[a",           "a]",
                      "{a",         "a}",     "a,b",    ", a",   "\xef\xbb\xbf", "\xe2\x80\xa8", "a\\b",
                      "it's",       "a\rb"}) {
        all.set(text, text);
        node.set(text, text);
        Value alone = text;
        EXPECT_EQ(read_yaml(write_yaml(alone)).take(), alone) << write_yaml(alone);
    }
    auto written = write_yaml(all);
    auto read = read_yaml(written);
    ASSERT_TRUE(read.ok()) << read.failure().full() << '\n' << written;
    EXPECT_EQ(*read, Value(all)) << written;
    EXPECT_THAT(written, testing::HasSubstr("🇭🇰 香港 01: 🇭🇰 香港 01\n"));

    Mapping const config{{"proxies", List::of(all, node)}};
    written = write_core_yaml(config);
    read = read_yaml(written);
    ASSERT_TRUE(read.ok()) << read.failure().full() << '\n' << written;
    EXPECT_EQ(*read, Value(config)) << written;
    // An entry of `proxies` is expected in braces behind its dash. The value null and the text
    // `null` must stay apart there too.
    EXPECT_THAT(written, testing::HasSubstr("\n- {\"numbers\": [1.5, null], \"null\": \"null\", "));
}

TEST(Yaml, QuotesWhatTheCoreWouldTakeForANumberOrADate) {
    // `read_yaml` takes these for text even without quotes. The core's reader would take `0X1F`
    // for 31 and `1_0.5` for 10.5, and the last three begin like dates.
    for (std::string text : {"0X1F", "0B11", "0O7", "0x_1F", "-0X1f", "1_0.5", "1_0e3", ".1_0", "2001-01-01",
                             "2001-1-1", "2001-01-01T10:00:00Z"})
        EXPECT_EQ(write_yaml(Value(text)), "'" + text + "'\n");
    // These begin like numbers, but the parsers can't use them up, so they stay bare. `8080-a` has
    // four digits and a dash like a date, but no digit after it.
    for (std::string text : {"1.1.1.1", "0XYZ", "8080-a", "1_a"})
        EXPECT_EQ(write_yaml(Value(text)), text + "\n");
}

// Tags can force the kind: `!!float 3` gives 3.0 and `!t 12` gives text. Reading ends with the
// first document, so the unfinished list after `---` is no error.
TEST(Yaml, ReadsTextsForTheCoreAsTheCoreDoes) {
    for (auto [scalar, expected] : std::initializer_list<std::pair<char const*, char const*>>{
             {"0123", "83"},
             {"09001", "9001.0"},
             {"1_000", "1000"},
             {"0X1F", "31"},
             {"0b-1", "-1"},
             {"+5", "5"},
             {".1_0", "0.1"},
             {"._1", "\"._1\""},
             {"123456789012345678901234", "1.2345678901234569e23"},
             {"+9223372036854775808", "9.223372036854776e18"},
             {"2001-01-01", "\"2001-01-01\""},
             {"yes", "\"yes\""},
             {"'12'", "\"12\""},
             {"! 12", "12"},
             {"!<str> 12345", "\"12345\""},
             {"!!str 12", "\"12\""},
             {"!t 12", "\"12\""},
             {"!!int '12'", "12"},
             {"!!float 3", "3.0"},
             {"!!binary aGFs\\\n  bG8=", "failure: a !!binary value that is no text at line 1 column 1"},
             {"!!binary aGFsbG8=", "\"hallo\""},
             {"!t [!t {a: !t 1}]", R"([{"a":"1"}])"},
             {"a: 1\n---\nb: [", R"({"a":1})"},
         }) {
        auto const value = read_core_yaml(scalar);
        EXPECT_EQ(value.ok() ? write_json(*value) : "failure: " + value.failure().full(), expected) << scalar;
    }
    // Numbers keep their spelling as values and as keys: `1.50` doesn't turn into `1.5`.
    for (std::string text : {"0123", "09001", "1_000", "0X1F", "1.50", "+5", ".Inf", "0123: x", "1.50: x"})
        EXPECT_EQ(write_yaml(read_core_yaml(text).take()), text + "\n");
    // The second document isn't read, but its bytes must still be UTF-8.
    EXPECT_FALSE(read_core_yaml("a: 1\n---\nb: \xff"));
    EXPECT_FALSE(read_core_yaml("{a: 1, a: 2}"));
}

TEST(Yaml, SkipsAByteOrderMark) { EXPECT_EQ(as_json("\uFEFFa: 1\nb: 2"), R"({"a":1,"b":2})"); }

TEST(Yaml, RefusesWhatCouldHurt) {
    EXPECT_THAT(as_json(std::string(100'000, '[')), StartsWith("failure: nested deeper"));
    // `a0` holds ten ones and each level ten times as many, so `a11` would stand for 10^12 of
    // them, from a text of less than a thousand bytes.
    std::string bomb = "a0: &a0 [1,1,1,1,1,1,1,1,1,1]\n";
    for (int i = 1; i < 12; ++i)
        bomb += fmt::format("a{0}: &a{0} [*a{1},*a{1},*a{1},*a{1},*a{1},*a{1},*a{1},*a{1},*a{1},*a{1}]\n", i,
                            i - 1);
    EXPECT_THAT(as_json(bomb), StartsWith("failure: too many aliases"));
    // Each alias takes two bytes and stands for a megabyte.
    EXPECT_THAT(as_json("[&a " + std::string(1'000'000, 'x') + repeat(", *a", 1000) + "]"),
                StartsWith("failure: too many aliases"));
    // Each level lies within the next.
    std::string tower = "- &a0 []\n";
    // Lists in the text are at most two deep, but with the aliases followed `a999` is a thousand
    // deep, so depth must count there too.
    for (int i = 1; i < 1000; ++i) tower += fmt::format("- &a{} [*a{}]\n", i, i - 1);
    EXPECT_THAT(as_json(tower), StartsWith("failure: nested deeper"));
    EXPECT_THAT(as_json(repeat("%TAG !a! b\n", 100'000) + "--- 1"),
                StartsWith("failure: too much in %TAG lines"));
    // One long prefix shared by many tags: written out, it would come to 100,000 times 100,000
    // characters, though there is a single `%TAG` line.
    EXPECT_THAT(as_json("%TAG !a! " + std::string(100'000, 'x') + "\n---\n" + repeat("- !a!b 1\n", 100'000)),
                StartsWith("failure: too much in %TAG lines"));
    EXPECT_EQ(as_json("%TAG !e! tag:example.com,2000:\n--- !e!a 1"), R"({"!tag:example.com,2000:a":1})");
    // Callers leave the check for UTF-8 to the reader.
    for (std::string const invalid :
         {"\xff", "\x80", "\xc0\xaf", "\xe0\x9f\xbf", "\xed\xa0\x80", "\xf4\x90\x80\x80", "\xe6\x97"})
        for (auto text :
             {"a: " + invalid, "a: '" + invalid + "'", "a: 1 # " + invalid, "a: 1\n...\n# " + invalid + "\n"})
            EXPECT_THAT(as_json(text), StartsWith("failure: ")) << text;
    EXPECT_THAT(as_json("a: 1\nb: 2\na: 3"), StartsWith("failure: duplicate entry with key \"a\""));
    EXPECT_THAT(as_json("a: [1,"), StartsWith("failure: did not find expected"));
    // They would have to be compared with each other, for ever.
    EXPECT_TRUE(read_yaml("? {a: [{b: 1}], c: 1}\n: 1"));
    for (auto text :
         {"{{{a: 1}: 1}: 1}", "{[{[a]: 1}]: 1}", "- &a [1]\n- {*a : 1}", "- &a [1]\n- {{b: *a}: 1}"})
        EXPECT_THAT(as_json(text), StartsWith("failure: a list or mapping as a key in another key")) << text;
    EXPECT_THAT(as_json("a: 1\n---\nb: 1"), StartsWith("failure: a second document begins at line 2"));
}

// Both what the value takes and what it becomes when it is written.
TEST(Yaml, CanBeBounded) {
    // Each text is short but costs more than its length, through entries, aliases, nesting or
    // escapes. The two limits test the bound from both sides: 400 must refuse all of them and 2000
    // accept all.
    for (auto text : {"[1, 2, 3, 4, 5, 6, 7, 8, 9, 10]", "a: &a [1, 2, 3]\nb: [*a, *a, *a]",
                      "[&a 'a longer text', *a, *a, *a, *a, *a, *a]", "{a: {a: {a: {a: {a: 1}}}}}",
                      "[[[[[\"1\\n2\\n3\\n4\\n5\\n6\\n7\\n8\\n9\"]]]]]"}) {
        EXPECT_EQ(read_core_yaml_within(400, text).failure().message().substr(0, 9), "too large") << text;
        EXPECT_TRUE(read_core_yaml_within(2000, text)) << text;
    }
}

TEST(Yaml, Merges) {
    auto merged = [](auto text) {
        auto value = apply_merge_keys(read_yaml(text).take());
        return value.ok() ? write_json(*value) : value.failure().full();
    };
    // The mapping's own `y: 2` wins over the merged `y: 1`. Strings are compared, so the order is
    // fixed too: merged entries come last.
    EXPECT_EQ(merged("{a: &a {x: 1, y: 1}, b: {<<: *a, y: 2, z: 3}}"),
              R"({"a":{"x":1,"y":1},"b":{"z":3,"y":2,"x":1}})");
    // Of several merged mappings the earlier one wins, so `x` stays 1.
    EXPECT_EQ(merged("{<<: [{x: 1}, {x: 2, y: 2}]}"), R"({"x":1,"y":2})");
    // `b` gets its `x` from a merge, and whatever merges `b` must get that `x` as well.
    EXPECT_EQ(merged("[&a {x: 1}, &b {<<: *a, y: 1}, {<<: *b}]"), R"([{"x":1},{"y":1,"x":1},{"y":1,"x":1}])");
    EXPECT_EQ(merged("{<<: 1}"), "expected a mapping or a list of mappings for merging");
}

}  // namespace
}  // namespace tolmo
