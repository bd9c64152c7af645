// Whatever has happened before: once no change is under way, the core runs with the committed configuration, its mixed
// port is open, the desktop's proxy follows its switch, and the program shows what holds. Or no core runs, and nothing
// points at one.
//
//     expect_agreement(*program);
//
// It asks the core, the desktop, the tray and the run state, and waits for what is still being done. If the
// window is closed, it opens it.
#pragma once

#include "tests/driven_program.h"

namespace tolmo {

void expect_agreement(DrivenProgram& program);

}  // namespace tolmo
