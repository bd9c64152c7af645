#include "data/yaml_scalar.h"

#include <charconv>
#include <cmath>

namespace tolmo {

namespace {

bool is_digit(char c) { return c >= '0' && c <= '9'; }

bool is_one_of(std::string_view text, std::initializer_list<std::string_view> words) {
    return std::ranges::find(words, text) != words.end();
}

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
        if (size > std::uint64_t{1} << 63) return std::nullopt;
        return Value(static_cast<std::int64_t>(-size));
    }
    auto number = parse_all<double>(digits);
    if (number && negative) return Value(-*number->number());
    return number;
}

}  // namespace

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

}  // namespace tolmo
