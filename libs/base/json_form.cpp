/*
 * Brings a Value into the form it has in JSON, with the entries of mappings sorted by their key's
 * text. json_form descends recursively, key_form turns keys into texts, and the first failure
 * below ends the whole conversion.
 */
#include <cmath>
#include <map>

#include "base/json.h"

namespace tolmo {

namespace {

Result<Text> key_form(Value const& key) {
    if (auto* text = key.text()) return *text;
    if (!key.is_boolean() && !key.is_number()) return fail("key must be a string");
    // A key without a number counts as 0 here and passes.
    if (!std::isfinite(key.number().value_or(0))) return fail("float key must be finite (got NaN or +/-inf)");
    return Text(write_json(key));
}

}  // namespace

Result<Value> json_form(Value const& value) {
    if (auto* list = value.list()) {
        std::vector<Value> items;
        for (auto const& item : *list) items.push_back(TRY(json_form(item)));
        return Value(List(std::move(items)));
    }
    if (auto* mapping = value.mapping()) {
        std::map<Text, Value> sorted;
        // Keys can become equal as texts, such as 1 and "1"; the later entry then wins.
        for (auto const& [key, item] : *mapping)
            sorted.insert_or_assign(TRY(key_form(key)), TRY(json_form(item)));
        Mapping form;
        for (auto& [key, item] : sorted) form.set(key, std::move(item));
        return Value(std::move(form));
    }
    if (auto* tag = value.tag()) {
        // The name gets a "!" only if it lacks one: "a" and "!a" both give "!a".
        auto name = tag->view().starts_with('!') ? *tag : Text(fmt::format("!{}", *tag));
        return Value(Mapping{{name, TRY(json_form(value.without_tag()))}});
    }
    if (auto number = value.number(); number && !std::isfinite(*number)) return Value();
    return value;
}

}  // namespace tolmo
