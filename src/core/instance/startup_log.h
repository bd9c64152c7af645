// Reports a start that failed before there is a log.
#pragma once

#include "base/failure.h"

namespace tolmo {

// Writes the failure to standard error and appends it to "startup.log". Returns the text for a message box,
// which names that file or says why it couldn't be written.
std::string write_startup_log(Failure const& failure);

}  // namespace tolmo
