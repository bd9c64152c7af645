// Small files of geo data that the core takes, and that can be told apart.
#pragma once

#include <string>

namespace tolmo {

// The list "CN" has one entry: a site, or with the key '\n' an address.
inline std::string some_lists(std::string const& entry = "x", char key = '\x12') {
    auto const field = [](char key, std::string const& content) {
        std::string head(1, key);
        for (auto size = content.size(); size > 0; size /= 128)
            head += static_cast<char>(size % 128 + (size < 128 ? 0 : 128));
        return head + content;
    };
    return field('\n', field('\n', "CN") + field('\x12', field(key, entry)));
}

// The country of all IPv6 addresses from 8000:: on.
inline std::string some_database(std::string const& country = "cn") {
    using namespace std::string_literals;
    auto const text = [](std::string const& text) { return static_cast<char>(0x40 + text.size()) + text; };
    auto const tree = "\0\0\1\0\0\x11"s;  // one node: no record on the left, the first one on the right
    return tree + std::string(16, '\0') + text(country) + "\xAB\xCD\xEFMaxMind.com\xE9" +
           text("binary_format_major_version") + "\xA1\2" + text("binary_format_minor_version") + "\xA0" +
           text("build_epoch") + "\0\2"s + text("description") + "\xE0" + text("ip_version") + "\xA1\6" +
           text("languages") + "\0\4"s + text("node_count") + "\xC1\1" + text("record_size") + "\xA1\x18" +
           text("database_type") + text("Meta-geoip0");
}

}  // namespace tolmo
