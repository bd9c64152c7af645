// Starts a file that we have only just written. A child that another thread forked meanwhile holds it open
// for writing until its own exec, and so long the system refuses to run it ("text file busy").
//
//     auto run = start_new_executable(wait, [&] { return run_program(program, wait); });
#pragma once

#include "base/system_error.h"
#include "brask-tolmo-task/retry.h"

namespace tolmo {

auto start_new_executable(Wait const& wait, std::invocable auto start) {
    return retry({.attempts = 40, .delay = std::chrono::milliseconds(50)}, wait, [&](Attempt& attempt) {
        auto started = start();
        attempt.give_up = started || !is_system_error(started.failure(), ETXTBSY);
        return started;
    });
}

}  // namespace tolmo
