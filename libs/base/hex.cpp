/*
 * Converts between bytes and hex digits. Both directions size the result beforehand and step
 * through the text with a bare pointer, so from_hex has to refuse an odd length before it reads
 * digits in pairs.
 */
#include "base/hex.h"

namespace tolmo {

namespace {

int digit_value(char digit) {
    if (digit >= '0' && digit <= '9') return digit - '0';
    if (digit >= 'a' && digit <= 'f') return digit - 'a' + 10;
    if (digit >= 'A' && digit <= 'F') return digit - 'A' + 10;
    return -1;
}

}  // namespace

std::string to_hex(std::string_view bytes) {
    constexpr char digits[] = "0123456789abcdef";
    std::string text(bytes.size() * 2, '\0');
    char* next = text.data();
    // As a signed char, a byte from 0x80 on would give a negative index into digits.
    for (unsigned char byte : bytes) {
        *next++ = digits[byte >> 4];
        *next++ = digits[byte & 15];
    }
    return text;
}

Result<std::string> from_hex(std::string_view text) {
    if (text.size() % 2 != 0) return fail("hex payload has an odd length");
    std::string bytes(text.size() / 2, '\0');
    char const* next = text.data();
    for (char& byte : bytes) {
        int const high = digit_value(*next++);
        int const low = digit_value(*next++);
        // The -1 of digit_value must not reach the shift below, where "aB" becomes 10 << 4 | 11 =
        // 0xab.
        if (high < 0 || low < 0)
            return Failure("invalid digit found in string").context("hex payload is malformed");
        byte = static_cast<char>(high << 4 | low);
    }
    return bytes;
}

}  // namespace tolmo
