#include "base/shortened.h"

#include <cstdint>

namespace tolmo {

namespace {
bool begins_character(char byte) { return (static_cast<std::uint8_t>(byte) & 0xC0) != 0x80; }
}  // namespace

std::string shortened(std::string_view text, std::size_t kept_at_start, std::size_t kept_at_end) {
    std::size_t start = 0, end = text.size();
    for (; start < text.size(); ++start)
        if (begins_character(text[start]) && kept_at_start-- == 0) break;
    for (; kept_at_end > 0 && end > start; --kept_at_end)
        while (--end > start && !begins_character(text[end])) continue;
    if (end <= start) return std::string(text);
    return std::string(text.substr(0, start)).append("…").append(text.substr(end));
}

}  // namespace tolmo
