// The time of day, for files and peers. Waits use base/clock.h.
#pragma once

#include <algorithm>
#include <cstdint>
#include <ctime>

namespace tolmo {

// Seconds since 1970; 0 if the system's clock is set to before that.
inline std::uint64_t unix_time() { return std::max<std::time_t>(std::time(nullptr), 0); }

// Date and time of day in this machine's time zone, for fmt/chrono.h.
inline std::tm local_time(std::time_t moment = std::time(nullptr)) {
    std::tm local{};
    localtime_r(&moment, &local);
    return local;
}

}  // namespace tolmo
