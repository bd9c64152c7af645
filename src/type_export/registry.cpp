/*
 * Puts an empty entry in the map before filling it; nested registrations may insert more, as
 * std::map keeps `entry` valid.
 */
#include "type_export/registry.h"

namespace tolmo {

TypeReference TypeRegistry::register_named_type(TypeKey const& key, HeaderFiller const& fill) {
    auto [entry, is_new] = types_.try_emplace(key);
    if (is_new) {
        entry->second.key = key;
        try {
            fill(entry->second);
        } catch (...) {
            types_.erase(entry);
            throw;
        }
    }
    return {.key = key};
}

}  // namespace tolmo
