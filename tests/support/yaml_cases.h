// For tests: a step's configuration before and after, both as YAML. The order of keys counts.
#pragma once

#include <gtest/gtest.h>

#include <string>

#include "data/yaml.h"

namespace tolmo {

// Throws, with the text as message, if it doesn't parse or its root is no mapping, so a mistyped
// case can't pass for an empty configuration.
inline Mapping from_yaml(std::string_view text) {
    auto value = read_yaml(text);
    if (!value || !value->mapping()) throw std::invalid_argument(std::string(text));
    return *value->mapping();
}

// Gives both sides of a comparison the writer's own layout.
inline std::string same_yaml(std::string_view text) { return write_yaml(from_yaml(text)); }

struct YamlCase {
    std::string_view name;
    std::string_view before;
    std::string_view after;
};

template <class Step>
void expect_yaml(std::initializer_list<YamlCase> cases, Step step) {
    for (auto const& [name, before, after] : cases) {
        auto config = from_yaml(before);
        // Taken before the step, so that a change made through shared storage shows in the second
        // check.
        auto const original = config;
        step(config);
        EXPECT_EQ(write_yaml(config), same_yaml(after)) << name;
        EXPECT_EQ(write_yaml(original), same_yaml(before)) << name << ": a copy that others hold has changed";
    }
}

}  // namespace tolmo
