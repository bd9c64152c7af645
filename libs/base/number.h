// Parsing of decimal numbers from user input and HTTP headers.
#pragma once

#include <charconv>
#include <concepts>
#include <optional>
#include <string_view>

namespace tolmo {

// Digits, perhaps after one "+". Nothing for any other text, or if the number doesn't fit.
template <std::unsigned_integral T>
std::optional<T> parse_decimal(std::string_view text) {
    if (text.starts_with('+')) text.remove_prefix(1);
    T number = 0;
    auto const* end = text.data() + text.size();
    auto [stopped, error] = std::from_chars(text.data(), end, number);
    return error == std::errc() && stopped == end ? std::optional(number) : std::nullopt;
}

}  // namespace tolmo
