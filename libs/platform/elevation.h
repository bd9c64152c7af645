// Running a program with the administrator's rights.
//
//     auto code = TRY(run_elevated(uninstaller, wait));
//     if (code != 0) return fail("failed to uninstall service with status {}", code);
#pragma once

#include <filesystem>

#include "platform/child.h"

namespace tolmo {

// Whether we run as root.
bool is_elevated();

// The exit code when the password prompt was refused, can't be shown, or the program gave no code.
inline constexpr int not_elevated_code = -1;
inline constexpr std::string_view elevating_program = "pkexec";
struct RightsNotGranted {
    static std::string message() { return "the administrator's rights were not granted"; }
};

// Runs the program to its end: directly as root, else through `pkexec`, which asks for a password and
// doesn't pass on the environment. `code` is always set. Fails if the program, or `pkexec`, can't be started, or
// when the wait ends.
Result<ProgramResult> run_program_elevated(Program program, Wait const& wait);
// For a program that is run in another way: `elevated` puts `pkexec` in front of it if need be, and
// `with_elevation_code` turns what came of that into the exit code as above.
Program elevated(Program program);
ProgramResult with_elevation_code(ProgramResult run);

// Runs a program elevated without arguments, whose output doesn't matter; returns the exit code.
Result<int> run_elevated(std::filesystem::path const& program, Wait const& wait);

}  // namespace tolmo
