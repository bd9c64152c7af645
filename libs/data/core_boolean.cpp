/*
 * Turns a setting into a boolean by stripping its tag, then taking a real boolean as it is or a
 * text from two fixed lists.
 */
#include "data/core_boolean.h"

#include <algorithm>
#include <array>

namespace tolmo {

std::optional<bool> core_boolean(Value const& setting) {
    // Each in these three spellings only.
    static constexpr std::array<std::string_view, 8> on{"y", "Y", "yes", "Yes", "YES", "on", "On", "ON"},
        off{"n", "N", "no", "No", "NO", "off", "Off", "OFF"};
    auto const& value = setting.untagged();
    if (value.is_boolean()) return value.boolean(false);
    auto const* text = value.text();
    if (text && std::ranges::find(on, text->view()) != on.end()) return true;
    if (text && std::ranges::find(off, text->view()) != off.end()) return false;
    // Reached by null, numbers and other texts, such as "yEs" or a quoted "true".
    return std::nullopt;
}

}  // namespace tolmo
