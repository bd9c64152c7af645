// Which characters and words a text holds.
#pragma once

#include <algorithm>
#include <initializer_list>
#include <string_view>

namespace tolmo {

// Printable ASCII and tabs: what a header's value should consist of.
inline bool is_visible_ascii(std::string_view text) {
    return std::ranges::all_of(text, [](char c) { return (c >= ' ' && c <= '~') || c == '\t'; });
}

inline bool contains_any(std::string_view text, std::initializer_list<std::string_view> markers) {
    return std::ranges::any_of(markers, [&](auto marker) { return text.contains(marker); });
}

}  // namespace tolmo
