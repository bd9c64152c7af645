// The page's types, web/src/program.ts.
#pragma once

#include "data/record.h"
#include "type_export/signature.h"

namespace tolmo {

// A record has two forms: as the program writes it, and as it reads it. The second is printed only where an
// argument needs it, and is called "…Input" if both are printed and differ.
std::string print_typescript(CommandDescriptions const& all);

// `export const NAME = { … };`
std::string print_constant(std::string_view name, std::string_view doc, RecordShape const& shape,
                           void const* record);

}  // namespace tolmo
