// Fills in placeholders:
//
//     replace_all("Switched to {mode}.", "{mode}", "Rule")      // "Switched to Rule."
#pragma once

#include <string>
#include <string_view>

namespace tolmo {

// Doesn't look into what it has put in. `from` must not be empty.
inline std::string replace_all(std::string text, std::string_view from, std::string_view to) {
    for (auto at = text.find(from); at != text.npos; at = text.find(from, at + to.size()))
        text.replace(at, from.size(), to);
    return text;
}

}  // namespace tolmo
