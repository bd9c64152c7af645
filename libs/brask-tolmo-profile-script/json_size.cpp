/*
 * Sums the sizes recursively; brackets, escapes and the commas of lists are left out, so the real
 * text may be longer.
 */
#include "brask-tolmo-profile-script/json_size.h"

#include "data/json.h"

namespace tolmo {

std::size_t estimate_json_size(Value const& value) {
    std::size_t size = 0;
    if (auto* list = value.list()) {
        for (auto const& item : *list) size += estimate_json_size(item);
        return size;
    }
    if (auto* mapping = value.mapping()) {
        // Four more for the key's quotes, the colon and a comma.
        for (auto const& [key, item] : *mapping) size += key.text()->size() + estimate_json_size(item) + 4;
        return size;
    }
    if (auto* text = value.text()) return text->size() + 2;
    return value.is_number() ? write_json(value).size() : 4;
}

}  // namespace tolmo
