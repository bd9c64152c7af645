// How provider sections are read; for this library alone.
#pragma once

#include <array>

#include "data/value.h"

namespace tolmo {

inline constexpr std::array<std::string_view, 2> provider_sections = {"proxy-providers", "rule-providers"};

// The text under a key, if there is one; tags don't matter.
inline Text const* text_of(Mapping const& mapping, std::string_view key) {
    return mapping[key].untagged().text();
}

inline std::string text_or_empty(Mapping const& mapping, std::string_view key) {
    auto const* text = text_of(mapping, key);
    return text ? text->str() : "";
}

inline bool is_remote(Mapping const& provider) {
    auto* type = text_of(provider, "type");
    return type && *type == "http";
}

template <class Visit>
void for_each_provider(Mapping& config, Visit visit) {
    for (auto section : provider_sections) {
        auto* value = config.edit(section);
        auto* providers = value ? value->edit_untagged().mapping() : nullptr;
        if (!providers) continue;
        for (auto [key, provider] : providers->edit())
            if (auto* fields = provider.edit_untagged().mapping()) visit(*fields);
    }
}

}  // namespace tolmo
