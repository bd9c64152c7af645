#include "shell/gtk/bus_text.h"

#include <algorithm>
#include <ranges>

#include <glib.h>

#include "base/utf8.h"

namespace tolmo {

std::string display_line(std::string_view text) {
    constexpr long kept_at_start = 70, kept_at_end = 30;  // characters; the end holds a node's delay
    auto line = repair_utf8(text);
    std::ranges::replace_if(line, [](char c) { return g_ascii_iscntrl(c); }, ' ');
    auto const length = g_utf8_strlen(line.c_str(), -1);
    if (length <= kept_at_start + kept_at_end) return line;
    auto offset = [&](long character) {
        return g_utf8_offset_to_pointer(line.c_str(), character) - line.c_str();
    };
    return line.substr(0, offset(kept_at_start)) + "…" + line.substr(offset(length - kept_at_end));
}

std::string menu_label(std::string_view text) {
    std::string label;
    for (char c : display_line(text)) label.append(c == '_' ? 2 : 1, c);
    return label;
}

std::string markup_lines(std::string_view text) {
    std::string markup;
    for (auto line : std::views::split(text, '\n')) {
        auto* escaped = g_markup_escape_text(display_line(std::string_view(line)).c_str(), -1);
        markup.append(escaped).push_back('\n');
        g_free(escaped);
    }
    if (!markup.empty()) markup.pop_back();
    return markup;
}

}  // namespace tolmo
