// Any text either fails to be read or comes back from what is written.
#include "data/json.h"
#include "data/record.h"
#include "tests/support/fuzz.h"

namespace tolmo::fuzz {
namespace {

enum class Word { one, two };
constexpr auto words(Word) { return std::array{word(Word::one, "1"), word(Word::two, "2")}; }

struct Empty {};
struct Full {
    std::uint8_t number = 0;
    std::optional<double> real;

    static constexpr auto fields = std::array{field<&Full::number>("n"), field<&Full::real>("r")};
};
// In JSON the key t names the case: {"t": "Full", "n": 2} gives a Full whose number is 2.
struct Choice : std::variant<Empty, Full> {
    using variant::variant;
    static constexpr Rules rules{.tag = "t"};
};
// Puts many kinds of shape into one record; keys other than a to e go to `rest`, such as "other"
// in the second seed.
struct Answer {
    Text text;
    std::vector<Full> list;
    NameMap<Choice> map;
    Word word{};
    Open<Word> open;
    Mapping rest;

    static constexpr Rules rules{.all_defaulted = true};
    static constexpr auto fields = std::array{
        field<&Answer::text>("a"), field<&Answer::list>("b"), field<&Answer::map>("c"),
        field<&Answer::word>("d"), field<&Answer::open>("e"), other_keys<&Answer::rest>(),
    };
};

template <class T>
void expect_to_come_back(std::string_view text) {
    auto value = read_json<T>(text);
    // Refusing a text is a valid outcome.
    if (!value.ok()) return;
    auto written = write_json(*value);
    // The first writing may differ from the input, in blanks for example, but reading it must work
    // and give the same text once more.
    auto again = read_json<T>(written);
    expect(again.ok(), again.ok() ? "" : again.failure().full() + "\n" + written);
    expect(write_json(*again) == written, "differs:\n" + written + "\n" + write_json(*again));
    (void)debug_text(*value);
}

}  // namespace

std::vector<std::string> seeds() {
    // The number 18446744073709551615 is the largest of 64 bits without sign, and "3" is no text
    // of Word, so `open` has to keep it.
    return {R"({"a": "\u00e9\n", "b": [{"n": 1, "r": -1.5e3}], "c": {"x": {"t": "Full", "n": 2}}, "d": "1"})",
            R"({"e": "3", "other": [null, true, 18446744073709551615, {"\ud83d\ude00": []}]})"};
}

void check(std::string_view text) {
    expect_to_come_back<Answer>(text);
    if (auto value = read_json(text)) {
        auto written = write_json(*value);
        auto again = read_json(written);
        expect(again.ok() && *again == *value, "differs:\n" + written);
        // Here only the conversion and the writing are tried; the result is not compared.
        if (auto answer = from_value<Answer>(*value)) (void)write_json(*answer);
    }
}

}  // namespace tolmo::fuzz
