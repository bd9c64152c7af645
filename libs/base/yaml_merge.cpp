/*
 * Resolves "<<" entries throughout a tree, from the top down: a mapping first takes in what its
 * merge sources hold, then its values are treated in the same way, merged ones included.
 */
#include "base/yaml.h"

namespace tolmo {

namespace {

Result<void> apply(Value& value);

Result<void> merge_into(Mapping& mapping, Value const& source) {
    auto* entries = source.mapping();
    if (!entries) return fail("expected a mapping or list of mappings for merging");
    // Entries already there win: {a: 1, <<: {a: 2, b: 3}} gives a: 1 and b: 3. In a list of
    // sources the earlier one wins.
    for (auto const& [key, value] : *entries)
        if (!mapping.contains(key)) mapping.set(key, value);
    return {};
}

Result<void> apply(Mapping& mapping) {
    // A source may bring a "<<" of its own as an ordinary entry, so this repeats until none is
    // left.
    while (auto source = mapping.remove_in_order("<<")) {
        if (auto* list = source->list())
            for (auto const& item : *list) TRY(merge_into(mapping, item));
        else
            TRY(merge_into(mapping, *source));
    }
    for (auto [key, value] : mapping.edit()) TRY(apply(value));
    return {};
}

Result<void> apply(Value& value) {
    if (value.tag()) return apply(value.edit_untagged());
    if (auto* mapping = value.mapping()) return apply(*mapping);
    if (auto* list = value.list())
        for (auto& item : list->edit()) TRY(apply(item));
    return {};
}

}  // namespace

Result<Value> apply_merge_keys(Value value) {
    TRY(apply(value));
    return value;
}

}  // namespace tolmo
