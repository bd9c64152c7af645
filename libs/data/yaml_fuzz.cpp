// Any text either fails to be read or comes back from what is written; and so does any text as a value.
#include "base/utf8.h"
#include "data/json.h"
#include "data/record.h"
#include "data/yaml.h"
#include "tests/support/fuzz.h"

namespace tolmo::fuzz {
namespace {

// A record with one field of each sort: text, a bounded number, a list, a map and a free value. It
// takes the fuzzed text through the typed `read_yaml<Item>`.
struct Item {
    std::optional<Text> uid;
    std::optional<std::uint16_t> port;
    std::optional<std::vector<Text>> order;
    std::map<Text, bool> flags;
    std::optional<Value> anything;

    static constexpr Rules rules{.all_defaulted = true};
    static constexpr auto fields = std::array{
        field<&Item::uid>("a"),   field<&Item::port>("b"),     field<&Item::order>("c"),
        field<&Item::flags>("d"), field<&Item::anything>("e"),
    };
};

void expect_to_come_back(Value const& value) {
    auto written = write_yaml(value);
    auto again = read_yaml(written);
    // The message is built before the call, so the failure may only be asked for when there is
    // one.
    expect(again.ok(), again.ok() ? "" : again.failure().full() + "\n" + written);
    expect(*again == value, "differs:\n" + written + "\n" + write_yaml(*again));
    expect(again->hash() == value.hash(), "hash differs:\n" + written);
}

}  // namespace

// The first seed fills the fields `a` to `e` of Item; the second brings a comment, an anchor with
// its alias, a list as a key, and block scalars.
std::vector<std::string> seeds() {
    return {"a: 'x'\nb: 0x10\nc: [y, \"z\\n\"]\nd: {k: true}\ne: !t\n  - ~\n  - -1.5e3\n",
            "--- # c\nbase: &b {k: 2001-01-01}\n? [1]\n: <<: *b\ntext: |+\n  a\n\n   b\nmore: >-\n  c\n"};
}

void check(std::string_view text) {
    if (auto value = read_yaml(text)) {
        expect(!find_invalid_utf8(text), "read, and not UTF-8");
        expect_to_come_back(*value);
        // The results of these three calls are dropped: they only have to cope with whatever was
        // read.
        write_json(*value);
        (void)json_form(*value);
        (void)apply_merge_keys(*value);
    }
    if (auto value = read_core_yaml(text)) {
        expect(!find_invalid_utf8(text), "read for the core, and not UTF-8");
        auto const written = write_yaml(*value);
        auto const again = read_core_yaml(written);
        expect(again.ok() && *again == *value, "differs for the core:\n" + written);
        // The value stands both as an item of the list and under a key made of the raw text.
        Mapping const config{{"proxies", List::of(*value, Mapping{{text, *value}})}};
        auto const core_text = write_core_yaml(config);
        auto const core_again = read_core_yaml(core_text);
        // The levels around the value can be too many.
        expect(core_again ? *core_again == Value(config)
                          : core_again.failure().full().starts_with("nested deeper than"),
               "differs for the core:\n" + core_text);
    }
    if (auto item = read_yaml<Item>(text)) {
        // Item has no comparison, so the texts are compared: what was written once must be written
        // the same after reading it again.
        auto written = write_yaml(*item).take();
        auto again = read_yaml<Item>(written);
        expect(again.ok() && write_yaml(*again).take() == written, "record:\n" + written);
    }
    if (!find_invalid_utf8(text)) {
        expect_to_come_back(text);
        // Puts the raw text, unparsed, in each place where the emitter may have to quote it: item,
        // key, value, tagged and nested.
        expect_to_come_back(
            List::of(text, Mapping{{text, text}}, Value::tagged("!x", text), List::of(List::of(text))));
    }
}

}  // namespace tolmo::fuzz
