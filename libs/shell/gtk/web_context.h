// What all pages share: the process they run in, their storage, and the address they come from.
#pragma once

#include "shell/gtk/gtk_shell.h"

namespace tolmo {

// Owned by the caller.
_WebKitWebContext* new_web_context(GtkShell& shell);

}  // namespace tolmo
