// The types that no record describes: containers, the result of a command, the event channel, free trees.
// Each function registers what it needs and returns the reference. Containers are referred to inline.
//
//     auto const names = built_in::list(registry, built_in::text(registry));
#pragma once

#include "type_export/registry.h"

namespace tolmo::built_in {

inline constexpr std::string_view result_key = "std::Result";
inline constexpr std::string_view channel_key = "shell::Channel";
inline constexpr std::string_view bytes_key = "shell::Bytes";

TypeDescription text(TypeRegistry& registry);
TypeDescription list(TypeRegistry& registry, TypeDescription const& element);
TypeDescription map(TypeRegistry& registry, TypeDescription const& key, TypeDescription const& value);
TypeDescription result(TypeRegistry& registry, TypeDescription const& success,
                       TypeDescription const& failure);
TypeDescription channel(TypeRegistry& registry, TypeDescription const& message);
TypeDescription bytes(TypeRegistry& registry);  // a raw body in place of JSON

// Either of them, as it is: an untagged enumeration without a name.
TypeDescription either(TypeDescription const& first, TypeDescription const& second);

TypeDescription json_value(TypeRegistry& registry);
TypeDescription json_object(TypeRegistry& registry);  // a map from text to JsonValue
TypeDescription yaml_value(TypeRegistry& registry);
TypeDescription yaml_mapping(TypeRegistry& registry);
TypeDescription runtime_logs(TypeRegistry& registry);

}  // namespace tolmo::built_in
