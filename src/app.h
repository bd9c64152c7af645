// The program, from its start to its end. It is the same with and without a display; only the shell differs.
#pragma once

#include <functional>

#include "shell/shell.h"

namespace tolmo {

// Runs the program in this shell to its end; `last` is called when nothing else will be. Returns
// only in builds that look for leaks: there everything is destroyed in order. Otherwise the process
// ends at once, without waiting for its threads.
int run_program(Shell& shell, std::function<void()> const& last);

}  // namespace tolmo
