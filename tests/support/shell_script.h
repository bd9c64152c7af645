// Runs outside tools, such as those that judge what the program has made:
//
//     EXPECT_EQ(sh(folder, "unzip -Z1 a.zip"), "a\nb\n");
#pragma once

#include <stdexcept>

#include "platform/child.h"

namespace tolmo {

// Returns the script's output. Throws if one of its commands fails, and so fails the test.
inline std::string sh(std::filesystem::path const& folder, std::string const& script) {
    auto run = run_program({.path = "sh",
                            .arguments = {"-ec", script},
                            .environment = {{"LC_ALL", "C.UTF-8"}},
                            .folder = folder},
                           Wait());
    if (!run) throw std::runtime_error(run.failure().full());
    if (run->code != 0) throw std::runtime_error(script + "\n" + run->out + run->err);
    return run->out;
}

}  // namespace tolmo
