/*
 * Converts bytes to Base64 text and back in groups of 24 bits, three bytes against four
 * characters. The decoding table is computed at compile time from the encoding alphabet, so the
 * two can't disagree. The decoder refuses wrong padding and leftover bits that aren't zero, which
 * leaves one accepted text per byte string.
 */
#include "base/base64.h"

#include <array>
#include <cstdint>

namespace tolmo {

namespace {
constexpr std::string_view alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

constexpr auto values = [] {
    std::array<std::int8_t, 256> values;
    // -1 marks what is outside the alphabet, "=" included.
    values.fill(-1);
    for (std::size_t i = 0; i < alphabet.size(); ++i) values[static_cast<std::uint8_t>(alphabet[i])] = i;
    return values;
}();
}  // namespace

std::string to_base64(std::string_view bytes) {
    std::string text;
    text.reserve((bytes.size() + 2) / 3 * 4);
    for (; !bytes.empty(); bytes.remove_prefix(std::min<std::size_t>(bytes.size(), 3))) {
        std::uint32_t group = 0;
        for (std::size_t i = 0; i < 3; ++i)
            group = group << 8 | (i < bytes.size() ? static_cast<std::uint8_t>(bytes[i]) : 0);
        // One byte left gives two characters and two "=": "h" (0x68) becomes "aA==".
        for (std::size_t i = 0; i < 4; ++i)
            text += i <= bytes.size() ? alphabet[group >> (18 - 6 * i) & 63] : '=';
    }
    return text;
}

Result<std::string> from_base64(std::string_view text) {
    std::string bytes;
    bytes.reserve(text.size() / 4 * 3);
    for (auto rest = text; !rest.empty(); rest.remove_prefix(4)) {
        if (rest.size() < 4) return fail("the Base64 text is cut off");
        // Only the last four characters may hold padding; before them, "=" fails as -1.
        auto count = rest.size() > 4 ? 4 : std::min<std::size_t>(rest.find('='), 4);
        std::uint32_t group = 0;
        for (std::size_t i = 0; i < 4; ++i) {
            auto value = values[static_cast<std::uint8_t>(rest[i])];
            if (i < count ? value < 0 : rest[i] != '=')
                return fail("not a Base64 text: unexpected character at position {}",
                            text.size() - rest.size() + i);
            group = group << 6 | (i < count ? value : 0);
        }
        // Two characters stand for one byte, three for two; the bits left over are zero.
        auto unused_bits = 24 - 8 * (static_cast<int>(count) - 1);
        // The count is tested first: for "====" it is 0 and unused_bits 32, too far for a shift.
        // In "QR==" the "R" (17) leaves the bits 0001, so it is refused.
        if (count < 2 || (count < 4 && (group & ((1u << unused_bits) - 1)) != 0))
            return fail("the Base64 text ends in the middle of a byte");
        for (std::size_t i = 0; i + 1 < count; ++i) bytes += static_cast<char>(group >> (16 - 8 * i));
    }
    return bytes;
}

}  // namespace tolmo
