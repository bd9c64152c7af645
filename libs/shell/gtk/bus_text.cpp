/*
 * Each text passes through display_line() before menu_label() or markup_lines() escapes it, so
 * shortening can't cut an escape in half, and escapes don't count towards the length.
 */
#include "shell/gtk/bus_text.h"

#include <algorithm>
#include <ranges>

#include <glib.h>

#include "base/shortened.h"
#include "base/utf8.h"

namespace tolmo {

std::string display_line(std::string_view text, long longest) {
    constexpr long kept_at_end = 30;  // which holds a node's delay
    auto line = repair_utf8(text);
    std::ranges::replace_if(line, [](char c) { return g_ascii_iscntrl(c); }, ' ');
    return shortened(line, longest - kept_at_end, kept_at_end);
}

std::string menu_label(std::string_view text, bool for_gnome) {
    if (for_gnome) return "_" + display_line(text);
    std::string label;
    for (char c : display_line(text)) label.append(c == '_' ? 2 : 1, c);
    return label;
}

std::string markup_lines(std::string_view text, long longest) {
    std::string markup;
    for (auto line : std::views::split(text, '\n')) {
        auto* escaped = g_markup_escape_text(display_line(std::string_view(line), longest).c_str(), -1);
        markup.append(escaped).push_back('\n');
        g_free(escaped);
    }
    // Each line has added a newline, an empty one too, so just the last is surplus: "a\nb" keeps
    // one.
    if (!markup.empty()) markup.pop_back();
    return markup;
}

}  // namespace tolmo
