/*
 * Finds the first byte that breaks UTF-8, and builds both the refusal and the repair on that
 * search. The search takes eight bytes at a time and has short cuts for ASCII and common long
 * characters; what they don't cover, and the last few bytes, goes to a strict check of one
 * character. The repair asks the same check how many bytes to replace.
 */
#include "base/utf8.h"

#include <bit>
#include <cstdint>
#include <cstring>

namespace tolmo {

namespace {

struct Step {
    bool valid;
    std::size_t length;  // of a character, or of what can't become one
};

Step next_character(std::string_view text) {
    // Past the end this gives 0, which no continuation byte can be, so a cut character fails at
    // its first missing byte.
    auto byte = [&](std::size_t at) { return at < text.size() ? static_cast<std::uint8_t>(text[at]) : 0; };
    auto first = byte(0);
    if (first < 0x80) return {true, 1};
    std::size_t length = first >= 0xC2 && first <= 0xDF   ? 2
                         : first >= 0xE0 && first <= 0xEF ? 3
                         : first >= 0xF0 && first <= 0xF4 ? 4
                                                          : 0;
    if (length == 0) return {false, 1};

    // Some lead bytes narrow the second byte: no overlong forms, surrogates or values above U+10FFFF.
    auto low = first == 0xE0 ? 0xA0 : first == 0xF0 ? 0x90 : 0x80;
    auto high = first == 0xED ? 0x9F : first == 0xF4 ? 0x8F : 0xBF;
    // The narrowed range holds for the second byte only; the increment resets it.
    for (std::size_t at = 1; at < length; ++at, low = 0x80, high = 0xBF)
        if (byte(at) < low || byte(at) > high) return {false, at};
    return {true, length};
}

}  // namespace

std::optional<std::size_t> find_invalid_utf8(std::string_view bytes) {
    static_assert(std::endian::native == std::endian::little);
    std::size_t at = 0;
    for (std::uint64_t eight; at + sizeof eight <= bytes.size();) {
        std::memcpy(&eight, bytes.data() + at, sizeof eight);
        auto const above_ascii = eight & 0x8080808080808080;
        auto const first = eight & 0xFF;
        if (!above_ascii) {
            // In little-endian order the lowest set bit belongs to the first byte above ASCII: for
            // "caf\xE9" it is bit 31, and 31 / 8 = 3 bytes can be skipped.
            at += sizeof eight;
        } else if (auto ascii = std::countr_zero(above_ascii) / 8; ascii > 0) {
            at += ascii;
        } else if ((eight & 0xC0C0F0) == 0x8080E0 && first != 0xE0 && first != 0xED) {
            at += 3;  // such as Chinese
        } else if ((eight & 0xC0C0F0FF) == 0x808090F0) {
            at += 4;  // such as flags
        } else {
            auto const step = next_character(bytes.substr(at));
            if (!step.valid) return at;
            at += step.length;
        }
    }
    while (at < bytes.size()) {
        auto const step = next_character(bytes.substr(at));
        if (!step.valid) return at;
        at += step.length;
    }
    return std::nullopt;
}

Result<> require_utf8(std::string_view bytes) {
    if (auto invalid = find_invalid_utf8(bytes)) return fail("not valid UTF-8 from byte {} on", *invalid);
    return {};
}

std::string repair_utf8(std::string_view bytes) {
    std::string text;
    while (auto invalid = find_invalid_utf8(bytes)) {
        text += bytes.substr(0, *invalid);
        text += "\uFFFD";
        // The length is at least 1, so each round gets further.
        bytes.remove_prefix(*invalid + next_character(bytes.substr(*invalid)).length);
    }
    return text += bytes;
}

}  // namespace tolmo
