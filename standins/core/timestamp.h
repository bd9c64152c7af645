// Times as the core writes them.
#pragma once

#include <chrono>
#include <optional>
#include <string>

#include <fmt/chrono.h>

#include "base/unix_time.h"

namespace tolmo::standin {

using TimePoint = std::chrono::system_clock::time_point;

// In local time: "2025-03-01T10:00:00.123456789+08:00", with "Z" for no offset. Without a time, the year 1.
inline std::string timestamp(std::optional<TimePoint> time = std::chrono::system_clock::now()) {
    if (!time) return "0001-01-01T00:00:00Z";
    auto const seconds = std::chrono::floor<std::chrono::seconds>(*time);
    auto const local = local_time(std::chrono::system_clock::to_time_t(seconds));
    auto const minutes = std::abs(local.tm_gmtoff) / 60;
    auto const offset = minutes == 0 ? "Z"
                                     : fmt::format("{}{:02}:{:02}", local.tm_gmtoff < 0 ? '-' : '+',
                                                   minutes / 60, minutes % 60);
    return fmt::format("{:%Y-%m-%dT%H:%M:%S}.{:09}{}", local,
                       std::chrono::nanoseconds(*time - seconds).count(), offset);
}

}  // namespace tolmo::standin
