// The program, from its start to its end. It is the same with and without a display; only the shell differs.
//
//     return run_program(take_arguments(count, arguments), {.open_shell = open_shell});
#pragma once

#include <functional>

#include "context/app_context.h"
#include "shell/shell.h"

namespace tolmo {

struct Frontend {
    // Called once this is known to be the only instance. The shell must outlive `run_program`.
    std::function<Result<Shell*>()> open_shell;
    // Tells a person why the program can't start; there is no shell then.
    std::function<void(std::string const& title, std::string const& text)> show_failure = [](auto&, auto&) {};
    // The last call before the process ends, or starts anew.
    std::function<void(bool restarts)> finish = [](bool) {};
};

// The arguments after the program's path. Links are blanked where the system keeps them: a link holds its
// owner's token, and every local user can read a process's arguments for as long as it runs.
std::vector<std::string> take_arguments(int count, char** arguments);

// `arguments` are those after the program's path; the first may be a link. Returns the exit code of a start
// that handed over to a running instance, or failed. A program that has run returns only in builds that look
// for leaks, where everything is destroyed in order; otherwise the process ends without waiting for its
// threads.
int run_program(std::vector<std::string> arguments, Frontend const& frontend, AppContext context = {});

}  // namespace tolmo
