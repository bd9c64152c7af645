#include "brask-tolmo-config-render/config_keys.h"

#include <algorithm>

#include "base/ascii_lower.h"
#include "base/shortened.h"
#include "brask-tolmo-config-render/keys.h"
#include "data/json.h"

namespace tolmo {

Mapping& edit_section(Mapping& config, std::string_view key) {
    auto& value = config.edit_or_add(key);
    if (value.mapping()) return *value.mapping();
    auto* inside = value.untagged().mapping();
    value = inside ? *inside : Mapping();
    return *value.mapping();
}

void lowercase_config_keys(Mapping& config) {
    Mapping lowered;
    for (auto const& [key, value] : config) {
        auto* text = key.untagged().text();
        if (!text) continue;
        auto const name = ascii_lower(*text);
        auto* exact = config.find(name);
        lowered.set(name, exact ? *exact : value);
    }
    config = std::move(lowered);
}

void untag_section_keys(Mapping& config, std::string_view section) {
    auto const* mapping = config[section].untagged().mapping();
    if (!mapping || std::ranges::none_of(*mapping, [](Entry const& entry) { return entry.key.tag(); }))
        return;
    Mapping plain;
    for (auto const& [key, value] : *mapping) plain.set(key.untagged(), value);
    config.set(section, std::move(plain));
}

void sort_config_keys(Mapping& config) {
    Mapping sorted;
    auto put = [&](std::string_view key) {
        if (auto* value = config.find(key)) sorted.set(key, *value);
    };
    std::ranges::for_each(leading_keys, put);
    for (auto const& [key, value] : config) {
        auto* text = key.untagged().text();
        if (text && !std::ranges::count(leading_keys, text->view()) &&
            !std::ranges::count(trailing_keys, text->view()))
            sorted.set(key, value);
    }
    std::ranges::for_each(trailing_keys, put);
    config = std::move(sorted);
}

std::string describe_setting(std::string_view key, Value const& value) {
    return fmt::format("{}: {}", key, shortened(write_json(value), 70, 30));
}

}  // namespace tolmo
