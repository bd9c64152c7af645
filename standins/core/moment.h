// Moments as the core writes them.
#pragma once

#include <chrono>
#include <string>

#include <fmt/chrono.h>

namespace tolmo::standin {

using Moment = std::chrono::system_clock::time_point;

// "2025-03-01T08:05:09.042Z"
inline std::string written(Moment moment = std::chrono::system_clock::now()) {
    // floor() rounds down even before 1970, where a cast would round towards zero, so the
    // difference from the whole second stays within 0 to 999 and fills the three digits: 9.042 s
    // gives "09.042".
    auto milliseconds = std::chrono::floor<std::chrono::milliseconds>(moment);
    auto seconds = std::chrono::floor<std::chrono::seconds>(milliseconds);
    return fmt::format("{:%Y-%m-%dT%H:%M:%S}.{:03}Z",
                       fmt::gmtime(std::chrono::system_clock::to_time_t(seconds)),
                       (milliseconds - seconds).count());
}

}  // namespace tolmo::standin
