/*
 * Finds and strips white space in UTF-8 text without decoding it. Everything rests on
 * size_of_white_space(), which matches the start of a text against a table of byte sequences and
 * gives the length of the match. Trimming at the front repeats it; trimming at the back first
 * steps to where the last character begins and asks the same question there.
 */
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

// 0 if the text doesn't begin with one.
std::size_t size_of_white_space(std::string_view text) {
    if (text.empty() || !may_begin_white_space(text.front())) return 0;
    auto const* const space = std::ranges::find_if(white_space, [&](auto space) {
        return text.substr(0, space.size()).ends_with(space.back()) && text.starts_with(space);
    });
    return space == white_space.end() ? 0 : space->size();
}

std::size_t begin_of_last_character(std::string_view text) {
    auto const is_continued = [](char c) { return (static_cast<std::uint8_t>(c) & 0xC0) == 0x80; };
    // Wraps around on an empty text, so callers check that first.
    auto begin = text.size() - 1;
    while (begin > 0 && is_continued(text[begin])) --begin;
    return begin;
}

}  // namespace

bool begins_with_white_space(std::string_view text) { return size_of_white_space(text) > 0; }

std::string_view trimmed(std::string_view text) {
    while (auto const size = size_of_white_space(text)) text.remove_prefix(size);
    while (!text.empty()) {
        auto const last = text.substr(begin_of_last_character(text));
        // The match must cover the whole tail: in "a \x80" the tail is " \x80", of which one byte
        // of two matches, so nothing is cut.
        if (size_of_white_space(last) != last.size()) break;
        text.remove_suffix(last.size());
    }
    return text;
}

std::size_t find_white_space(std::string_view text) {
    // Stepping by bytes is enough, as no white space begins with a continuation byte.
    std::size_t at = 0;
    while (at < text.size() && !begins_with_white_space(text.substr(at))) ++at;
    return at;
}

}  // namespace tolmo
