// The engine's answer to the program. The first thread that calls answer() writes it and ends the process.
#pragma once

#include <string>
#include <vector>

#include "brask-tolmo-profile-script/engine/protocol.h"

namespace tolmo::engine {

[[noreturn]] void answer(Outcome outcome, std::vector<std::string> const& value = {});

// Adds an entry to the answer's log. Returns null, or the reason for rejecting it.
char const* add_log_entry(std::string level, std::string data);

// Starts a watchdog thread that ends the process when it uses too much memory, or the calling thread too much processor time.
// Time by the clock wouldn't do: a slow disk can take longer to bring the engine's libraries than the script runs.
void watch_limits();

}  // namespace tolmo::engine
