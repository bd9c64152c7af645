/*
 * Writes a document's entries into a configuration, one top-level key at a time, descending where
 * both sides are mappings. The keys are lowercased first, as the checks for "dns" and "hosts"
 * compare exactly.
 */
#include "brask-tolmo-config-render/merge.h"

#include "brask-tolmo-config-render/config_keys.h"

namespace tolmo {

namespace {

void deep_merge_value(Value& target, Value const& source) {
    // A null in the document is no mapping either, so it replaces a whole section.
    if (!target.mapping() || !source.mapping()) {
        target = source;
        return;
    }
    for (auto const& [key, value] : *source.mapping())
        deep_merge_value(target.mapping()->edit_or_add(key), value);
}

}  // namespace

void merge_into_config(Mapping& config, Mapping document) {
    lowercase_config_keys(document);
    for (auto const& [key, value] : document) {
        auto& target = config.edit_or_add(key);
        if (key == Value("dns") && target.mapping() && value.mapping())
            for (auto const& [dns_key, dns_value] : *value.mapping())
                target.mapping()->set(dns_key, dns_value);
        else if (key == Value("hosts"))
            target = value;
        else
            deep_merge_value(target, value);
    }
}

}  // namespace tolmo
