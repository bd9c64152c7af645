// What the system answered when a call of it failed.
#pragma once

#include <cerrno>
#include <string>
#include <system_error>

#include "base/failure.h"

namespace tolmo {

//     if (rename(from, to) != 0) return SystemError();
//     if (auto const* error = failure.find<SystemError>(); error && error->code == ENOSPC) …
struct SystemError {
    int code = errno;

    std::string message() const { return std::generic_category().message(code); }
};

}  // namespace tolmo
