// Enumerations with their names and the texts that stand for them in files and messages.
//
//     enum class LogLevel { debug, info, warning, error, silent };
//     constexpr auto words(LogLevel) {
//         return std::array{
//             word(LogLevel::debug, "DEBUG").or_else("debug"),   // reads two spellings, writes the first
//             …
//         };
//     }
//
//     enum class PendingAction { Install, ForceReinstall };
//     constexpr auto words(PendingAction) {
//         return std::array{
//             word(PendingAction::Install, "install", "Install"),   // and its name for debug_text
//             word(PendingAction::ForceReinstall, "forceReinstall", "ForceReinstall"),
//         };
//     }
//
//     enum class RuleFormat { YamlRule, TextRule, MrsRule };
//     constexpr auto words(RuleFormat) { return words_as_named<RuleFormat>(); }
//
// One row for each member, in their order. A closed enumeration refuses any other text; the same
// one as `Open<ProxyType>` keeps it and writes it back.
#pragma once

#include <array>
#include <optional>
#include <span>
#include <string_view>
#include <type_traits>

#include "data/text.h"

namespace tolmo {

struct Word {
    int value;
    std::string_view text;
    std::string_view name;
    std::string_view other_spelling;

    constexpr Word or_else(std::string_view spelling) const { return {value, text, name, spelling}; }
};

template <class E>
    requires std::is_enum_v<E>
constexpr Word word(E value, std::string_view text, std::string_view name = {}) {
    return {static_cast<int>(value), text, name.empty() ? text : name, {}};
}

// What a member of an enumeration or a record is called in the code. (`auto`, because the compiler's
// text would explain a named return type after the member.)
template <auto member>
constexpr auto name_in_code() {
    std::string_view text = __PRETTY_FUNCTION__;  // "… [with auto member = &Item::uid]"
    text.remove_suffix(1);
    return text.substr(text.rfind(':') + 1);
}

// How many members an enumeration has whose values are 0, 1, 2 and so on.
template <class E, std::size_t count = 0>
constexpr std::size_t member_count() {
    // The compiler writes a value without a name as "(Item::Kind)7".
    if constexpr (name_in_code<static_cast<E>(count)>().contains(')'))
        return count;
    else
        return member_count<E, count + 1>();
}

// For members that are called exactly as their texts.
template <class E>
constexpr auto words_as_named() {
    return []<std::size_t... i>(std::index_sequence<i...>) {
        return std::array{word(static_cast<E>(i), name_in_code<static_cast<E>(i)>())...};
    }(std::make_index_sequence<member_count<E>()>());
}

template <class E>
concept Enumeration = std::is_enum_v<E> && requires(E value) { words(value); };

template <Enumeration E>
std::span<Word const> words_of() {
    static constexpr auto all = words(E{});
    static_assert(
        [] {
            for (std::size_t i = 0; i < all.size(); ++i)
                if (all[i].value != static_cast<int>(i)) return false;
            return all.size() == member_count<E>();
        }(),
        "one row for each member, in their order");
    return all;
}

template <Enumeration E>
std::string_view text_of(E value) {
    return words_of<E>()[static_cast<std::size_t>(value)].text;
}
template <Enumeration E>
std::string_view name_of(E value) {
    return words_of<E>()[static_cast<std::size_t>(value)].name;
}

// The position of the row with this spelling.
std::optional<int> find_word(std::span<Word const> words, std::string_view text);

template <Enumeration E>
std::optional<E> parse(std::string_view text) {
    auto found = find_word(words_of<E>(), text);
    return found ? std::optional(static_cast<E>(*found)) : std::nullopt;
}

// A member of E, or any text that names none.
template <Enumeration E>
class Open {
public:
    Open(E value = {}) : value_(value) {}
    static Open from(std::string_view text) {
        Open result;
        if (auto known = parse<E>(text)) {
            result.value_ = *known;
        } else {
            result.value_ = std::nullopt;
            result.other_ = Text(text);
        }
        return result;
    }

    std::optional<E> known() const { return value_; }
    Text text() const { return value_ ? Text(text_of(*value_)) : other_; }
    bool operator==(Open const&) const = default;
    bool operator==(E value) const { return value_ == value; }

private:
    std::optional<E> value_;
    Text other_;
};

}  // namespace tolmo
