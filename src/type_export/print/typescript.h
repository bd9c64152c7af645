// The page's types, web/src/program.ts.
#pragma once

#include "type_export/signature.h"

namespace tolmo {

// A record has two forms: as the program writes it, and as it reads it. The second is printed only where an
// argument needs it, and is called "…Input" if both are printed and differ.
std::string print_typescript(CommandDescriptions const& all);

}  // namespace tolmo
