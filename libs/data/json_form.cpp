#include <algorithm>
#include <cmath>

#include "data/json.h"

namespace tolmo {

namespace {

// What a value becomes; nothing if it stays as it is, as most of a tree does that had this form before.
using Change = std::optional<Value>;

Result<Change> change(Value const& value);

Result<Text> key_form(Value const& key) {
    if (auto* text = key.text()) return *text;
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
    std::vector<Entry> entries;  // all before the present one, once there is anything to change
    Text const* last = nullptr;
    for (auto const& entry : mapping) {
        auto item = TRY(change(entry.value));
        auto* text = entry.key.text();
        if (entries.empty() && !item && text && (!last || *last < *text)) {
            last = text;
            continue;
        }
        if (entries.empty()) entries.assign(mapping.begin(), &entry);
        entries.push_back({TRY(key_form(entry.key)), item ? *std::move(item) : entry.value});
    }
    if (entries.empty()) return Change();

    std::ranges::stable_sort(entries, {}, [](Entry const& entry) { return entry.key.text()->view(); });
    Mapping form;
    for (auto& [key, value] : entries) form.set(std::move(key), std::move(value));
    return Change(std::move(form));
}

Result<Change> change(Value const& value) {
    if (auto* list = value.list()) return change_list(*list);
    if (auto* mapping = value.mapping()) return change_mapping(*mapping);
    if (auto* tag = value.tag()) return Change(Mapping{{*tag, TRY(json_form(value.without_tag()))}});
    if (auto number = value.number(); number && !std::isfinite(*number)) return Change(Value());
    return Change();
}

}  // namespace

Result<Value> json_form(Value const& value) {
    auto changed = TRY(change(value));
    return changed ? *std::move(changed) : value;
}

}  // namespace tolmo
