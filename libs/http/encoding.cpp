/*
 * Writes and reads percent codes, and builds the form encoding of queries on top of them. A query
 * is split before its pieces are decoded, so an encoded "&" or "=" stays part of its name or
 * value.
 */
#include "http/encoding.h"

#include <algorithm>
#include <charconv>

namespace tolmo::http {

namespace {
bool is_alphanumeric(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9');
}

std::string form_decode(std::string_view text) {
    std::string spaced(text);
    // This comes before the percent codes: "%2B" must end as a plus, not as a space.
    std::ranges::replace(spaced, '+', ' ');
    return percent_decode(spaced);
}
}  // namespace

std::string percent_encode(std::string_view text, std::string_view kept) {
    constexpr std::string_view digits = "0123456789ABCDEF";
    std::string encoded;
    encoded.reserve(text.size());
    for (char c : text) {
        if (is_alphanumeric(c) || kept.contains(c)) {
            encoded += c;
            continue;
        }
        // A plain char can be negative from 0x80 on, and shifting it would give an index outside
        // of `digits`.
        auto byte = static_cast<unsigned char>(c);
        encoded += {'%', digits[byte >> 4], digits[byte & 15]};
    }
    return encoded;
}

std::string percent_decode(std::string_view text) {
    std::string decoded;
    decoded.reserve(text.size());
    for (std::size_t i = 0; i < text.size(); ++i) {
        unsigned char byte = 0;
        auto const* code = text.data() + i + 1;
        // Both digits must count: in "%1x", from_chars stops after the 1, so the "%" is copied as
        // it is.
        if (text[i] == '%' && i + 2 < text.size() &&
            std::from_chars(code, code + 2, byte, 16).ptr == code + 2) {
            decoded += static_cast<char>(byte);
            i += 2;
        } else {
            decoded += text[i];
        }
    }
    return decoded;
}

std::string form_encode(std::string_view text) {
    // The space gets through unencoded only to become "+" next. A plus in the text is "%2B" by
    // then, so the two stay apart.
    auto encoded = percent_encode(text, "*-._ ");
    std::ranges::replace(encoded, ' ', '+');
    return encoded;
}

std::vector<std::pair<std::string, std::string>> parse_query(std::string_view query) {
    std::vector<std::pair<std::string, std::string>> pairs;
    while (!query.empty()) {
        auto pair = query.substr(0, query.find('&'));
        query.remove_prefix(std::min(pair.size() + 1, query.size()));
        if (pair.empty()) continue;
        auto name = pair.substr(0, pair.find('='));
        auto value = pair.substr(std::min(name.size() + 1, pair.size()));
        pairs.emplace_back(form_decode(name), form_decode(value));
    }
    return pairs;
}

}  // namespace tolmo::http
