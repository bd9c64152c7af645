/*
 * Resolves merge keys in a tree that has already been read. A search that changes nothing comes
 * first, so a value without `<<` is returned as it came. Otherwise the tree is edited from the
 * outside in: each mapping takes in its sources before its own values are visited.
 */
#include "data/yaml.h"

#include <algorithm>

namespace tolmo {

namespace {

bool has_merge_key(Value const& value) {
    auto const& inner = value.untagged();
    if (auto* list = inner.list()) return std::ranges::any_of(*list, has_merge_key);
    if (auto* mapping = inner.mapping())
        return mapping->contains("<<") ||
               std::ranges::any_of(*mapping, [](Entry const& entry) { return has_merge_key(entry.value); });
    return false;
}

Result<> merge_into(Mapping& mapping, Value const& source) {
    if (!source.mapping()) return fail("expected a mapping or a list of mappings for merging");
    // Entries already there win, and so do earlier sources: `a: 1` with `<<: [{a: 2, b: 3}, {b:
    // 4}]` ends as `a: 1, b: 3`.
    for (auto const& [key, value] : *source.mapping())
        if (!mapping.find(key)) mapping.set(key, value);
    return {};
}

Result<> apply(Value& value) {
    auto& inner = value.edit_untagged();
    if (auto* list = inner.list())
        for (auto& item : list->edit()) TRY(apply(item));
    auto* mapping = inner.mapping();
    if (!mapping) return {};
    // What is merged may bring a merge key of its own.
    while (auto source = mapping->remove("<<")) {
        if (auto* list = source->list())
            for (auto const& item : *list) TRY(merge_into(*mapping, item));
        else
            TRY(merge_into(*mapping, *source));
    }
    // Runs after merging, so values that were just brought in have their inner merge keys resolved
    // too.
    for (auto [key, item] : mapping->edit()) TRY(apply(item));
    return {};
}

}  // namespace

Result<Value> apply_merge_keys(Value value) {
    if (has_merge_key(value)) TRY(apply(value));
    return value;
}

}  // namespace tolmo
