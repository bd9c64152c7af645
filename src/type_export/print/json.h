// The descriptions as JSON, for tools:
//     {"commands": [{"name", "is_async", "arguments": [{"name", "type"}], "result", "doc"}], "types": {KEY: …}}
// A type is a primitive's name, or an object whose "kind" says what else it holds.
#pragma once

#include "type_export/signature.h"

namespace tolmo {

std::string print_json(CommandDescriptions const& all);

}  // namespace tolmo
