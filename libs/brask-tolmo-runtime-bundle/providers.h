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

inline bool is_remote(Mapping const& provider) {
    auto* type = text_of(provider, "type");
    return type && *type == "http";
}

}  // namespace tolmo
