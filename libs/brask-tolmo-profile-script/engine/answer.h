// What the program is told. It is told once, by the first thread to answer, and that ends the process.
#pragma once

#include <string>
#include <vector>

#include "brask-tolmo-profile-script/engine/protocol.h"

namespace tolmo::engine {

[[noreturn]] void answer(Outcome outcome, std::vector<std::string> const& value = {});

// An entry of the log that goes with the answer. Returns null, or why it was refused.
char const* add_log_entry(std::string level, std::string data);

// From here on the process ends as soon as the script takes too much memory, or too much time if it
// edits a configuration (for a mere check the program has its own limit), whatever it is doing then.
void watch_limits(bool of_time);
// Tells the watch that the script has run: what takes too much now is the value that it returned.
void value_has_come();

}  // namespace tolmo::engine
