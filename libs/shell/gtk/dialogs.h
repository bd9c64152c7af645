// File choosers and message boxes.
#pragma once

#include "shell/desktop.h"

namespace tolmo {

// Returns at once. `answered` is called exactly once, also when the dialog goes with its parent window.
void show_dialog(Dialog const& dialog, DialogAnswered answered);

}  // namespace tolmo
