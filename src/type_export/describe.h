// Describes any type by walking its Shape, so that a record's list of fields is the only place that names them.
//
//     TypeDescription settings = describe(registry, shape_of<ITolmo>());
#pragma once

#include "data/shape.h"
#include "type_export/registry.h"

namespace tolmo {

// Registers every named type that it reaches. Throws std::logic_error if a row of the type table contradicts
// its type.
TypeDescription describe(TypeRegistry& registry, Shape const& shape);

// A record's body alone, without an entry of its own.
described::Struct describe_fields(TypeRegistry& registry, RecordShape const& record);

}  // namespace tolmo
