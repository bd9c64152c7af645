// Habits of the real core's JSON that a client has to cope with.
#pragma once

#include <algorithm>
#include <random>
#include <string>
#include <string_view>
#include <vector>

#include <fmt/ranges.h>

namespace tolmo::standin {

// A reply or frame as it is sent: "<", ">" and "&" escaped, and a line feed at the end.
inline std::string on_the_wire(std::string_view json) {
    std::string text;
    text.reserve(json.size() + 1);
    for (char c : json) {
        if (c == '<' || c == '>' || c == '&')
            text += fmt::format("\\u{:04x}", static_cast<int>(c));
        else
            text += c;
    }
    text += '\n';
    return text;
}

// A list of JSON texts in no order; null if it is empty.
inline std::string unordered_list(std::vector<std::string> entries) {
    if (entries.empty()) return "null";
    std::ranges::shuffle(entries, std::minstd_rand(std::random_device()()));
    return fmt::format("[{}]", fmt::join(entries, ","));
}

}  // namespace tolmo::standin
