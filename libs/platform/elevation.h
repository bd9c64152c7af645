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

// Runs the program to its end: directly as root, else through `pkexec`, which asks for a password and
// doesn't pass on the environment. `code` is always set. Fails if root can't start the program, or
// when the wait ends.
Result<ProgramResult> run_program_elevated(Program program, Wait const& wait);
// The two halves of that, for a program that is run in another way.
Program elevated(Program program);
Result<ProgramResult> with_elevation_code(Result<ProgramResult> run, Wait const& wait);

// The same for a program without arguments whose output doesn't matter; returns the exit code.
Result<int> run_elevated(std::filesystem::path const& program, Wait const& wait);

}  // namespace tolmo
