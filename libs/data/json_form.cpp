/*
 * Brings a tree into the form that JSON can express and, separately, sorts the keys of such a
 * tree. `json_form` calls `change`, which walks down recursively and reports nothing for parts
 * that can stay, so a container is rebuilt only once an entry in it differs. `with_sorted_keys`
 * likewise hands back sorted subtrees as they are.
 */
#include <algorithm>
#include <cmath>

#include "data/json.h"

namespace tolmo {

namespace {

// What a value becomes; nothing if it stays as it is, as most of a tree does that had this form before.
using Change = std::optional<Value>;

Result<Change> change(Value const& value);

// A text or a kept spelling is taken as it is; otherwise true becomes "true" and 5 becomes "5".
Result<Text> key_form(Value const& key) {
    if (auto* text = key.text()) return *text;
    if (auto* spelling = key.spelling()) return *spelling;
    if (!key.is_boolean() && !key.is_number()) return fail("key must be a string");
    if (!std::isfinite(key.number().value_or(0))) return fail("float key must be finite (got NaN or +/-inf)");
    return Text(write_json(key));
}

Result<Change> change_list(List const& list) {
    std::optional<List> form;
    for (std::size_t i = 0; i < list.size(); ++i)
        if (auto item = TRY(change(list[i]))) {
            if (!form) form = list;
            form->edit()[i] = *std::move(item);
        }
    return form ? Change(*std::move(form)) : Change();
}

Result<Change> change_mapping(Mapping const& mapping) {
    std::optional<Mapping> form;  // of all entries before the present one, once there is anything to change
    for (auto const& entry : mapping) {
        auto item = TRY(change(entry.value));
        if (!form && !item && entry.key.text()) continue;
        if (!form) {
            form.emplace();
            // In {a: 1, 2: b} the entry a needs no change, so it is caught up on here when the key
            // 2 has to become "2".
            for (auto const* same = mapping.begin(); same != &entry; ++same)
                form->set(same->key, same->value);
        }
        // The keys 1 and "1" become the same here, and `set` keeps one entry for them.
        form->set(TRY(key_form(entry.key)), item ? *std::move(item) : entry.value);
    }
    return form ? Change(*std::move(form)) : Change();
}

Result<Change> change(Value const& value) {
    if (auto* list = value.list()) return change_list(*list);
    if (auto* mapping = value.mapping()) return change_mapping(*mapping);
    // `json_form` instead of `change`, because the value is needed here even if it stays as it is.
    if (auto* tag = value.tag()) return Change(Mapping{{*tag, TRY(json_form(value.without_tag()))}});
    if (auto number = value.number(); number && !std::isfinite(*number)) return Change(Value());
    return value.spelling() ? Change(value.unspelled()) : Change();
}

}  // namespace

Result<Value> json_form(Value const& value) {
    auto changed = TRY(change(value));
    return changed ? *std::move(changed) : value;
}

// Reads keys as texts without checking, so the tree must be in JSON form already.
static bool has_sorted_keys(Value const& value) {
    if (auto* list = value.list()) return std::ranges::all_of(*list, has_sorted_keys);
    auto* mapping = value.mapping();
    return !mapping || (std::ranges::is_sorted(*mapping, {},
                                               [](Entry const& entry) { return entry.key.text()->view(); }) &&
                        std::ranges::all_of(*mapping, has_sorted_keys, &Entry::value));
}

Value with_sorted_keys(Value value) {
    // Checked again at each level, so only the branches with unsorted keys are rebuilt.
    if (has_sorted_keys(value)) return value;
    if (auto* list = value.list()) {
        for (auto& item : list->edit()) item = with_sorted_keys(std::move(item));
    } else if (auto* mapping = value.mapping()) {
        std::vector<Entry> entries(mapping->begin(), mapping->end());
        std::ranges::sort(entries, {}, [](Entry const& entry) { return entry.key.text()->view(); });
        Mapping sorted;
        for (auto& [key, item] : entries) sorted.set(std::move(key), with_sorted_keys(std::move(item)));
        value = std::move(sorted);
    }
    return value;
}

}  // namespace tolmo
