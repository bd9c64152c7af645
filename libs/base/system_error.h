// The errno of a failed system call, as a failure.
#pragma once

#include <cerrno>
#include <string>
#include <system_error>

#include "base/failure.h"

namespace tolmo {

//     if (rename(from, to) != 0) return SystemError();
//     if (!log) return SystemError().context("failed to open \"{}\"", shown(name));
//     if (is_system_error(failure, ENOSPC)) …
struct SystemError {
    int code = errno;

    std::string message() const { return std::generic_category().message(code); }

    template <class... Args>
    Failure context(fmt::format_string<Args...> format, Args&&... args) const {
        return Failure(*this).context(fmt::format(format, std::forward<Args>(args)...));
    }
};

inline bool is_system_error(Failure const& failure, int code) {
    auto const* error = failure.find<SystemError>();
    return error && error->code == code;
}

}  // namespace tolmo
