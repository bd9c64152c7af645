/*
 * Decides whether an unquoted YAML scalar is null, a boolean, a number or text, where an empty
 * result means text. `resolve_plain_scalar` picks a rule by the first character and leaves numbers
 * to `parse_number`. `resolve_core_scalar` tries the wider rules of `parse_core_number` first and
 * falls back on the plain ones. Both number parsers rely on `parse_all`, which refuses a text it
 * can't use up.
 */
#include "data/yaml_scalar.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "data/json.h"

namespace tolmo {

namespace {

bool is_digit(char c) { return c >= '0' && c <= '9'; }

bool is_one_of(std::string_view text, std::initializer_list<std::string_view> words) {
    return std::ranges::find(words, text) != words.end();
}

// `from_chars` stops at the first character it can't use, so the end is checked too: `1.2.3` would
// else read as 1.2. A value out of range, such as `1e999`, is an error as well and yields nothing.
template <class T>
std::optional<Value> parse_all(std::string_view text, auto... base) {
    T number;
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number, base...);
    if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
    return Value(number);
}

// Whole numbers beyond 64 bits stay text: as a double they would lose digits.
std::optional<Value> parse_number(std::string_view text) {
    bool negative = text.starts_with('-');
    auto digits = text.substr(negative || text.starts_with('+') ? 1 : 0);
    if (digits.empty()) return std::nullopt;

    if (digits[0] == '.' && is_one_of(digits, {".inf", ".Inf", ".INF"}))
        return Value(negative ? -HUGE_VAL : HUGE_VAL);
    if (digits[0] == '.' && digits.size() == text.size() && is_one_of(text, {".nan", ".NaN", ".NAN"}))
        return Value(std::nan(""));
    // Without this `-infinity` would become a number, since `from_chars` reads `infinity` as a
    // double.
    if (!is_digit(digits[0]) && digits[0] != '.') return std::nullopt;

    int base = 10;
    if (digits.size() > 2 && digits[0] == '0')
        base = digits[1] == 'x' ? 16 : digits[1] == 'o' ? 8 : digits[1] == 'b' ? 2 : 10;
    if (base != 10) {
        digits.remove_prefix(2);
        if (digits[0] == '-') return std::nullopt;
    }
    bool is_whole = base != 10 || std::ranges::all_of(digits, is_digit);
    if (is_whole) {
        if (base == 10 && digits.size() > 1 && digits[0] == '0') return std::nullopt;
        auto number = parse_all<std::uint64_t>(digits, base);
        if (!number || !negative) return number;
        auto size = *number->integer<std::uint64_t>();
        // A negative number may reach 2^63, one more than the greatest `int64_t`. Negating the
        // unsigned size wraps, so 31 from `-0x1F` becomes -31, and 2^63 needs no case of its own.
        if (size > std::uint64_t{1} << 63) return std::nullopt;
        return Value(static_cast<std::int64_t>(-size));
    }
    auto number = parse_all<double>(digits);
    if (number && negative) return Value(-*number->number());
    return number;
}

// Whole numbers as in Go's source code. `digits` come without underscores.
std::optional<Value> parse_core_integer(std::string_view digits, char sign) {
    int base = 10;
    if (digits.size() > 1 && digits[0] == '0') {
        auto const letter = digits[1] | 0x20;
        base = letter == 'x' ? 16 : letter == 'b' ? 2 : 8;
        // `0x`, `0b` and `0o` lose two characters, a bare `0` only one: `0123` leaves `123`, which
        // is 83 in base 8. `09` leaves `9`, no octal digit, so it fails here and the caller reads
        // it as 9.0.
        digits.remove_prefix(base == 8 && letter != 'o' ? 1 : 2);
    }
    auto const number = parse_all<std::uint64_t>(digits, base);
    if (!number || sign == '\0') return number;
    auto const size = *number->integer<std::uint64_t>();
    // A sign makes the number signed, and `+` allows one less than `-`. `+9223372036854775808`
    // yields nothing here and becomes a double, though it would fit without its sign.
    if (size > (std::uint64_t{1} << 63) - (sign == '+')) return std::nullopt;
    return Value(static_cast<std::int64_t>(sign == '-' ? -size : size));
}

// `text` must begin with a digit, a sign or a dot, which also keeps `plain` from being empty once
// the underscores are gone.
std::optional<Value> parse_core_number(std::string_view text) {
    std::string plain(text);
    std::erase(plain, '_');
    // A dot first, and the underscores must stand between digits.
    if (text[0] == '.' && plain.size() != text.size())
        for (std::size_t at = text.find('_'); at != text.npos; at = text.find('_', at + 1))
            if (!is_digit(text[at - 1]) || at + 1 == text.size() || !is_digit(text[at + 1]))
                return std::nullopt;
    // `0b-1` is -1.
    if (plain.size() > 3 && (plain.starts_with("0b") || plain.starts_with("0o")) &&
        (plain[2] == '-' || plain[2] == '+'))
        plain = plain[2] + plain.substr(0, 2) + plain.substr(3);
    char const sign = plain[0] == '-' || plain[0] == '+' ? plain[0] : '\0';
    auto const digits = std::string_view(plain).substr(sign == '\0' ? 0 : 1);
    if (digits.empty() || (!is_digit(digits[0]) && digits[0] != '.')) return std::nullopt;
    if (auto whole = parse_core_integer(digits, sign)) return whole;
    auto const real = parse_all<double>(digits);
    return real && sign == '-' ? Value(-*real->number()) : real;
}

}  // namespace

// An optional that holds an empty `Value` is null; an empty optional is text.
std::optional<Value> resolve_plain_scalar(std::string_view text) {
    if (text.empty()) return Value();
    switch (text[0]) {
        case '~':
            return text.size() == 1 ? std::optional<Value>(Value()) : std::nullopt;
        case 'n':
        case 'N':
            return is_one_of(text, {"null", "Null", "NULL"}) ? std::optional<Value>(Value()) : std::nullopt;
        case 't':
        case 'T':
            return is_one_of(text, {"true", "True", "TRUE"}) ? std::optional<Value>(true) : std::nullopt;
        case 'f':
        case 'F':
            return is_one_of(text, {"false", "False", "FALSE"}) ? std::optional<Value>(false) : std::nullopt;
        case '+':
        case '-':
        case '.':
            return parse_number(text);
        default:
            return is_digit(text[0]) ? parse_number(text) : std::nullopt;
    }
}

std::optional<Value> resolve_core_scalar(std::string_view text) {
    bool const may_be_number =
        !text.empty() && (is_digit(text[0]) || std::string_view("+-.").contains(text[0]));
    auto value = may_be_number ? parse_core_number(text) : std::nullopt;
    if (!value) value = resolve_plain_scalar(text);  // infinity and all else are the same
    // `0123` resolves to 83, which JSON writes as `83`, so the text is kept along with the number.
    // `12` comes out as it went in and needs no spelling.
    if (!value || !value->is_number() || write_json(*value) == text) return value;
    return Value::spelled(text, *std::move(value));
}

}  // namespace tolmo
