/*
 * Converts texts between the program's UTF-8 and the engine's UTF-16. Both ways write into a
 * buffer sized for the worst case and report the length used at the end. Broken input never fails:
 * it turns into U+FFFD, and to_utf8() also notes that in `whole`.
 */
#include "brask-tolmo-profile-script/engine/utf16.h"

namespace tolmo::engine {

namespace {
constexpr char32_t replacement = 0xfffd;
}

std::u16string to_utf16(std::string_view text) {
    std::u16string result;
    result.resize_and_overwrite(text.size(), [&](char16_t* first, std::size_t) {
        auto* to = first;
        for (auto at = text.begin(); at != text.end();) {
            auto byte = static_cast<unsigned char>(*at++);
            if (byte < 0x80) {
                *to++ = byte;
                continue;
            }
            int more = byte < 0xc0 ? 0 : byte < 0xe0 ? 1 : byte < 0xf0 ? 2 : 3;
            // The mask keeps the payload of the lead byte: five bits if one byte follows, four if
            // two, three if three.
            char32_t c = more ? byte & (0x3f >> more) : replacement;
            // Stops before a byte that continues nothing, so the character after a cut-off
            // sequence survives.
            for (; more && at != text.end() && (*at & 0xc0) == 0x80; --more) c = c << 6 | (*at++ & 0x3f);
            if (more || c > 0x10ffff) c = replacement;
            // U+1F600 becomes 0xd7c0 + 0x7d = 0xd83d, then 0xdc00 | 0x200 = 0xde00.
            if (c >= 0x10000) {
                *to++ = static_cast<char16_t>(0xd7c0 + (c >> 10));
                c = 0xdc00 | (c & 0x3ff);
            }
            *to++ = static_cast<char16_t>(c);
        }
        return to - first;
    });
    return result;
}

Utf8 to_utf8(std::u16string_view text) {
    Utf8 result;
    // Three bytes a unit are enough: a surrogate pair takes four for its two units.
    result.text.resize_and_overwrite(text.size() * 3, [&](char* first, std::size_t) {
        auto* to = first;
        for (std::size_t i = 0; i < text.size(); ++i) {
            char32_t c = text[i];
            if (c < 0x80) {
                *to++ = static_cast<char>(c);
                continue;
            }
            if (c < 0x800) {
                *to++ = static_cast<char>(0xc0 | c >> 6);
                *to++ = static_cast<char>(0x80 | (c & 0x3f));
                continue;
            }
            if (c >> 10 == 0xd800 >> 10 && i + 1 < text.size() && text[i + 1] >> 10 == 0xdc00 >> 10) {
                c = 0x10000 + ((c & 0x3ff) << 10) + (text[++i] & 0x3ff);
                *to++ = static_cast<char>(0xf0 | c >> 18);
                *to++ = static_cast<char>(0x80 | (c >> 12 & 0x3f));
            } else {
                // True for either half, 0xd800 to 0xdfff.
                if (c >> 11 == 0xd800 >> 11) {
                    result.whole = false;
                    c = replacement;
                }
                *to++ = static_cast<char>(0xe0 | c >> 12);
            }
            *to++ = static_cast<char>(0x80 | (c >> 6 & 0x3f));
            *to++ = static_cast<char>(0x80 | (c & 0x3f));
        }
        return to - first;
    });
    return result;
}

}  // namespace tolmo::engine
