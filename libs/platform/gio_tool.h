// The desktop's tools `gsettings` and `gio`. Where they aren't installed, brask-tolmo-gio does what we need of them.
//
//     auto run = TRY(run_gio_tool({.path = "gsettings", .arguments = {"set", schema, key, value}}, wait));
#pragma once

#include "platform/child.h"

namespace tolmo {

Result<ProgramResult> run_gio_tool(Program program, Wait const& wait);

}  // namespace tolmo
