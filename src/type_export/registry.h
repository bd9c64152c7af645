// All named types, each described once.
//
//     auto reference = registry.register_named_type(key, [&](NamedTypeDescription& entry) {
//         entry.name = "Tree";
//         entry.body = boxed(…);      // may register other types, and this one
//     });
#pragma once

#include <functional>

#include "type_export/description.h"

namespace tolmo {

class TypeRegistry {
public:
    using HeaderFiller = std::function<void(NamedTypeDescription&)>;

    // Runs `fill` only for a key that is new. The entry exists while it runs, so a type may refer to itself;
    // if it throws, no entry is left.
    TypeReference register_named_type(TypeKey const& key, HeaderFiller const& fill);

    std::map<TypeKey, NamedTypeDescription> const& types() const { return types_; }

private:
    std::map<TypeKey, NamedTypeDescription> types_;
};

}  // namespace tolmo
