/*
 * Looks up the program's texts in tables compiled in from one file per language. The current
 * language is a single atomic index into the list of languages: set_language resolves a code and
 * stores the index, and translate reads it, falling back to English and then to the key. Codes
 * from users or systems are normalised and shortened part by part until an alias or a supported
 * code matches. The returned views point into constant tables or, for an unknown key, at the
 * caller's own key.
 */
#include "brask-tolmo-i18n/translation.h"

#include <algorithm>
#include <array>
#include <atomic>

#include "base/ascii_lower.h"
#include "base/replace_all.h"

namespace tolmo {

namespace {

// One entry of a language's table; the included files supply these as initialisers.
struct KeyedText {
    std::string_view key, text;
};
// clang-format off
constexpr KeyedText ar[] = {
#include "brask-tolmo-i18n/texts/ar.inc"
};
constexpr KeyedText de[] = {
#include "brask-tolmo-i18n/texts/de.inc"
};
constexpr KeyedText en[] = {
#include "brask-tolmo-i18n/texts/en.inc"
};
constexpr KeyedText es[] = {
#include "brask-tolmo-i18n/texts/es.inc"
};
constexpr KeyedText fa[] = {
#include "brask-tolmo-i18n/texts/fa.inc"
};
constexpr KeyedText id[] = {
#include "brask-tolmo-i18n/texts/id.inc"
};
constexpr KeyedText jp[] = {
#include "brask-tolmo-i18n/texts/jp.inc"
};
constexpr KeyedText ko[] = {
#include "brask-tolmo-i18n/texts/ko.inc"
};
constexpr KeyedText pt[] = {
#include "brask-tolmo-i18n/texts/pt.inc"
};
constexpr KeyedText ru[] = {
#include "brask-tolmo-i18n/texts/ru.inc"
};
constexpr KeyedText tr[] = {
#include "brask-tolmo-i18n/texts/tr.inc"
};
constexpr KeyedText tt[] = {
#include "brask-tolmo-i18n/texts/tt.inc"
};
constexpr KeyedText vi[] = {
#include "brask-tolmo-i18n/texts/vi.inc"
};
constexpr KeyedText zh[] = {
#include "brask-tolmo-i18n/texts/zh.inc"
};
constexpr KeyedText zhtw[] = {
#include "brask-tolmo-i18n/texts/zhtw.inc"
};
// clang-format on

struct Language {
    std::string_view code;
    std::span<KeyedText const> texts;
};
// Kept in ascending order of code, which supported_languages promises. A new language needs a
// table above and a row here.
constexpr Language languages[] = {
    {"ar", ar}, {"de", de}, {"en", en}, {"es", es}, {"fa", fa}, {"id", id}, {"jp", jp},     {"ko", ko},
    {"pt", pt}, {"ru", ru}, {"tr", tr}, {"tt", tt}, {"vi", vi}, {"zh", zh}, {"zhtw", zhtw},
};

// The codes alone, in the same order as languages, so that one index serves both arrays.
constexpr auto codes = [] {
    std::array<std::string_view, std::size(languages)> codes;
    std::ranges::transform(languages, codes.begin(), &Language::code);
    return codes;
}();

// Locale codes whose first part is not the code of their language here.
constexpr std::pair<std::string_view, std::string_view> aliases[] = {
    {"ja", "jp"},      {"zh-tw", "zhtw"},  {"zh-hk", "zhtw"},
    {"zh-mo", "zhtw"}, {"zh-cht", "zhtw"}, {"zh-hant", "zhtw"},
};

// The number of languages if there is none with this code.
constexpr std::size_t position(std::string_view code) {
    return std::ranges::find(codes, code) - codes.begin();
}

// Initialised at compile time, so translate already works while other static objects are being
// constructed.
constinit std::atomic<std::size_t> current = position("en");

std::optional<std::string_view> find(std::size_t language, std::string_view key) {
    // position gives this value for an unknown code; indexing with it would read past the end.
    if (language == std::size(languages)) return std::nullopt;
    auto const& texts = languages[language].texts;
    // A linear search: the tables need no sorting, and the first of two equal keys would win.
    auto text = std::ranges::find(texts, key, &KeyedText::key);
    if (text == texts.end()) return std::nullopt;
    return text->text;
}

}  // namespace

std::string_view translate(std::string_view key) {
    if (auto text = find(current, key)) return *text;
    return find(position("en"), key).value_or(key);
}

// A Latin name or word at its start would turn a sentence round that runs from the right. So it begins with a mark of its
// direction, and names are isolated.
std::string translate_sentence(std::string_view key, std::map<std::string, std::string> const& values) {
    auto const code = codes[current];
    bool const right_to_left = code == "ar" || code == "fa";
    auto const* const mark = right_to_left ? "\u200f" : "";
    // The isolating pair keeps a Latin name from reordering the text around it. For other
    // languages all three marks are empty and the sentence stays plain.
    auto const* const isolate = right_to_left ? "\u2068" : "";
    auto const* const end_isolate = right_to_left ? "\u2069" : "";
    auto sentence = mark + std::string(translate(key));
    // Replaces each occurrence of a name in braces; a value whose name isn't in the text changes
    // nothing.
    for (auto const& [name, value] : values)
        sentence = replace_all(std::move(sentence), "{" + name + "}", isolate + value + end_isolate);
    return sentence;
}

std::optional<std::string_view> lookup_translation(std::string_view language, std::string_view key) {
    return find(position(language), key);
}

std::span<std::string_view const> supported_languages() { return codes; }

// "zh_Hant_TW" becomes "zh-hant-tw", which matches nothing, then "zh-hant", which is an alias of
// zhtw. "zh-Hans-CN" is shortened twice and ends at zh.
std::optional<std::string_view> resolve_supported_language(std::string_view code) {
    auto wanted = ascii_lower(code);
    std::ranges::replace(wanted, '_', '-');

    // From the whole code to its first part.
    for (;;) {
        // Aliases are tried at each length before the code is cut, or "zh-tw" would end up as zh.
        for (auto [alias, language] : aliases)
            if (wanted == alias) return language;
        // Returns the view from the table, not one of wanted, which is gone after the return.
        if (auto at = position(wanted); at < codes.size()) return codes[at];
        auto cut = wanted.rfind('-');
        // Ends the loop once a single part is left: "fr" has no hyphen and gives none, while "-"
        // is first cut to an empty text.
        if (cut == wanted.npos) return std::nullopt;
        wanted.resize(cut);
    }
}

void set_language(std::string_view code) {
    // The resolved code and the fallback are both in the table, so current stays a valid index and
    // translate_sentence can use it unchecked.
    current = position(resolve_supported_language(code).value_or("zh"));
}

}  // namespace tolmo
