#include "base/white_space.h"

#include <algorithm>
#include <array>

namespace tolmo {

namespace {

constexpr std::array<std::string_view, 25> white_space = {
    " ",      "\t",     "\n",     "\v",     "\f",     "\r",     "\u0085", "\u00a0", "\u1680",
    "\u2000", "\u2001", "\u2002", "\u2003", "\u2004", "\u2005", "\u2006", "\u2007", "\u2008",
    "\u2009", "\u200a", "\u2028", "\u2029", "\u202f", "\u205f", "\u3000",
};

}  // namespace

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
    auto first = text.size();
    for (auto space : white_space) first = std::min(first, text.substr(0, first).find(space));
    return first;
}

}  // namespace tolmo
