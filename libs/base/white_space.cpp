#include "base/white_space.h"

#include <algorithm>
#include <array>
#include <cstdint>

namespace tolmo {

namespace {

constexpr std::array<std::string_view, 25> white_space = {
    " ",      "\t",     "\n",     "\v",     "\f",     "\r",     "\u0085", "\u00a0", "\u1680",
    "\u2000", "\u2001", "\u2002", "\u2003", "\u2004", "\u2005", "\u2006", "\u2007", "\u2008",
    "\u2009", "\u200a", "\u2028", "\u2029", "\u202f", "\u205f", "\u3000",
};

// Whether a white space may begin with it.
bool may_begin_white_space(char c) {
    auto const byte = static_cast<std::uint8_t>(c);
    return byte <= ' ' || byte == 0xC2 || (byte >= 0xE1 && byte <= 0xE3);
}

}  // namespace

bool begins_with_white_space(std::string_view text) {
    return !text.empty() && may_begin_white_space(text.front()) &&
           std::ranges::any_of(white_space, [&](auto space) { return text.starts_with(space); });
}

std::string_view trimmed(std::string_view text) {
    for (;;) {
        auto space = std::ranges::find_if(white_space, [&](auto space) { return text.starts_with(space); });
        if (space == white_space.end()) break;
        text.remove_prefix(space->size());
    }
    for (;;) {
        auto space = std::ranges::find_if(white_space, [&](auto space) { return text.ends_with(space); });
        if (space == white_space.end()) break;
        text.remove_suffix(space->size());
    }
    return text;
}

std::size_t find_white_space(std::string_view text) {
    std::size_t at = 0;
    while (at < text.size() && !begins_with_white_space(text.substr(at))) ++at;
    return at;
}

}  // namespace tolmo
