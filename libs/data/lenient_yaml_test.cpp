/*
 * Feeds damaged YAML to read_yaml_leniently and checks what still gets read, what is reported as
 * lost, and that costly input comes to an end. Figures, Item and Document nest, so a loss can sit
 * in a list item, a map entry or at the top. What was read is compared as JSON, each loss by its
 * path and line. Every text gets a new list of losses, since the reader writes into the one it is
 * handed.
 */
#include "data/lenient_yaml.h"

#include <gmock/gmock.h>

namespace tolmo {
namespace {

// Unlike Item and Document, this record doesn't default its fields, so `total` is required. An
// entry `b: {note: x}` is therefore lost whole, while `note: []` beside a good `total` costs only
// the note.
struct Figures {
    std::uint64_t total = 0;
    std::optional<Text> note;

    static constexpr Rules rules{.all_omitted = true};
    static constexpr auto fields = std::array{field<&Figures::total>(), field<&Figures::note>()};
};
struct Item {
    std::optional<Text> uid;
    std::optional<std::uint64_t> updated;
    std::optional<Figures> figures;

    static constexpr Rules rules{.all_defaulted = true, .all_omitted = true};
    static constexpr auto fields =
        std::array{field<&Item::uid>(), field<&Item::updated>(), field<&Item::figures>()};
};
struct Document {
    std::optional<Text> name;
    std::optional<std::uint16_t> port;
    std::optional<std::vector<Text>> words;
    std::optional<std::vector<Item>> items;
    // Needs no optional: an empty map already counts as absent and is left out of the JSON.
    std::map<Text, Figures> by_name;

    static constexpr Rules rules{.all_defaulted = true, .all_omitted = true};
    static constexpr auto fields =
        std::array{field<&Document::name>(), field<&Document::port>(), field<&Document::words>(),
                   field<&Document::items>(), field<&Document::by_name>()};
};

TEST(LenientYaml, LosesNoMoreThanWhatIsWrong) {
    struct {
        std::string_view text;
        std::string_view read;  // as JSON
        std::string_view lost;
    } const cases[] = {
        {"name: a\nport: 5", R"({"name":"a","port":5})", ""},
        // Values of the wrong type.
        {"\xef\xbb\xbfname: a\nport: much", R"({"name":"a"})", "port:2"},
        {"items:\n- uid: R1\n  updated: yesterday\n- uid: R2\n  updated: 5",
         R"({"items":[{"uid":"R1"},{"uid":"R2","updated":5}]})", "items[0].updated:3"},
        {"items:\n- 5\n- [a]\n- uid: [x]\n  updated: 3", R"({"items":[{"updated":3}]})",
         "items[0]:2 items[1]:3 items[2].uid:4"},
        {"words: [a, [b], 5]\nitems: none", R"({"words":["a","5"]})", "words[1]:1 items:2"},
        {"by_name: {a: {total: 1, note: []}, b: {note: x}, c: 5}", R"({"by_name":{"a":{"total":1}}})",
         "by_name.a.note:1 by_name.b:1 by_name.c:1"},
        {"x: &a {uid: A}\nitems: [*a, *b, {updated: no}]", R"({"items":[{"uid":"A"},{}]})",
         "items[1]:2 items[2].updated:2"},
        {"? [a]\n: b\nname: c", R"({"name":"c"})", ":1"},
        // What isn't YAML.
        {"name: a: b\nport: 4", R"({"port":4})", "name:1"},
        {"name: \"a\nport: 4\nitems:\n- uid: \"R1\"", R"({"port":4,"items":[{"uid":"R1"}]})", "name:2"},
        {"items:\n- uid: [HK] x\n  updated: 5\n- uid: @x\n- {uid: [}\n- uid: R4",
         R"({"items":[{"updated":5},{},{"uid":"R4"}]})", "items[0].uid:2 items[1].uid:4 items[2]:5"},
        {"items:\n- uid: R1\n   updated: 3\n- uid: R2\n\tupdated: 3\n- uid: R3",
         R"({"items":[{"uid":"R1"},{"uid":"R2"},{"uid":"R3"}]})", "items[0].updated:3 items[1].updated:5"},
        {"name: |\n  text\n bad\nport: 4", R"({"port":4})", "name:3"},
        {"name: a\xff\nport: 4\nwords: [\x01]", R"({"port":4})", "name:1 words:3"},
        {"name: a\nname: b\nport: x", R"({"name":"a"})", "name:2 port:3"},
        {"---\nname: a\n---\nport: 4", R"({"name":"a","port":4})", ""},
        {"name: a\nitems: # mine\n- uid: R1\n- uid: \"R", R"({"name":"a","items":[{"uid":"R1"},{}]})",
         "items[1].uid:4"},
    };
    for (auto const& [text, json, expected] : cases) {
        std::vector<LostValue> lost;
        auto const read = read_yaml_leniently<Document>(text, lost);
        ASSERT_TRUE(read.ok()) << text << "\n" << read.failure().full();
        EXPECT_EQ(write_json(*read), json) << text;
        std::string places;
        for (auto const& [where, problem] : lost) {
            // One digit is taken, so the losses of a case must lie within its first nine lines.
            auto const line = problem.find("line ") + 5;
            places += fmt::format("{}{}:{}", places.empty() ? "" : " ", where, problem.substr(line, 1));
        }
        EXPECT_EQ(places, expected) << text;
    }
}

// A text fails as a whole when it yields nothing for the record. `name: @x` is refused because its
// one value is broken; beside a good `port` the same damage would only be a loss.
TEST(LenientYaml, RefusesWhatHasNothingToOffer) {
    for (auto text : {"[1, 2]", "just text", "{name: a, port: [}", "name: @x", "\xff\xfen\0a\0", "~"}) {
        std::vector<LostValue> lost;
        EXPECT_FALSE(read_yaml_leniently<Document>(text, lost).ok()) << text;
    }
}

TEST(LenientYaml, NamesLossesInFewWords) {
    std::string broken, wrong = "by_name:\n";
    // 45 keys of 1000 letters, each a space deeper than the last, make the path to what stands
    // below over 45,000 letters long.
    for (int i = 0; i < 45; ++i) broken += fmt::format("{:{}}{:k>1000}:\n", "", i, "");
    for (int i = 0; i < 300; ++i) {
        // The innermost key stands behind 44 spaces, so 45 put these items inside it.
        broken += fmt::format("{:45}- @\n", "");
        wrong += fmt::format("  {:k>1000}: {{total: x}}\n", i);
    }
    for (auto const& text : {broken, wrong}) {
        std::vector<LostValue> lost;
        EXPECT_TRUE(read_yaml_leniently<Document>("port: 4\n" + text, lost).ok());
        // 100 losses are named, and one last entry stands for the rest.
        ASSERT_EQ(lost.size(), 101u);
        EXPECT_EQ(lost.back().where, "…");
        // That is less than a single key, so paths have to be shortened.
        for (auto const& [where, problem] : lost) EXPECT_LT(where.size() + problem.size(), 1000u);
    }
}

// A small text can be costly: nested lists, and aliases of aliases.
TEST(LenientYaml, IsQuickWithAnyText) {
    std::string nested = "items:\n", aliases = "a0: &a0 [x, x, x, x, x, x, x, x, x]\n";
    for (int i = 0; i < 100'000; ++i) nested += "- ";
    for (int i = 1; i < 20; ++i) {
        // Each list holds the one before it nine times, so a19 would spell out 9^20 texts if
        // aliases were copied.
        aliases += fmt::format("a{}: &a{} [", i, i);
        for (int k = 0; k < 9; ++k) aliases += fmt::format("*a{}, ", i - 1);
        aliases += "]\n";
    }
    std::string broken;
    while (broken.size() < 200'000) broken += "|\n";
    for (auto const& text : {nested + "[", aliases + "port: x", broken}) {
        std::vector<LostValue> lost;
        (void)read_yaml_leniently<Document>(text, lost).ok();
    }
}

}  // namespace
}  // namespace tolmo
