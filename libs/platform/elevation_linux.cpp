/*
 * Puts pkexec before a program unless the process is root already, and turns a missing or refused
 * result into one exit code. run_program_elevated() wraps run_program() in both steps.
 */
#include "platform/elevation.h"

#include <unistd.h>

namespace tolmo {

namespace {
constexpr int prompt_dismissed = 126;  // pkexec's own exit codes
constexpr int not_authorized = 127;
}  // namespace

bool is_elevated() { return geteuid() == 0; }

Program elevated(Program program) {
    if (is_elevated()) return program;
    // The path is copied before it is overwritten: /bin/x with {a} becomes pkexec with {/bin/x,
    // a}.
    program.arguments.insert(program.arguments.begin(), program.path.native());
    program.path = elevating_program;
    program.environment["SHELL"] = "/bin/sh";  // pkexec refuses one that /etc/shells doesn't name
    return program;
}

ProgramResult with_elevation_code(ProgramResult run) {
    // As root, 126 and 127 are the program's own codes and stay.
    if (!run.code || (!is_elevated() && (run.code == prompt_dismissed || run.code == not_authorized)))
        run.code = not_elevated_code;
    return run;
}

Result<ProgramResult> run_program_elevated(Program program, Wait const& wait) {
    return with_elevation_code(TRY(run_program(elevated(std::move(program)), wait)));
}

Result<int> run_elevated(std::filesystem::path const& program, Wait const& wait) {
    // Can be dereferenced, since with_elevation_code() fills an empty code.
    return *TRY(run_program_elevated({.path = program}, wait)).code;
}

}  // namespace tolmo
