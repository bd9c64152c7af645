// What another process has used so far, for measurements.
#pragma once

#include <unistd.h>

#include <ctime>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

namespace tolmo {

struct ProcessUsage {
    double seconds = 0;  // of processor time, in all its threads and without its children
    double page_faults = 0;
    double resident_mib = 0;
};

inline ProcessUsage usage_of(pid_t process) {
    clockid_t clock{};
    timespec time{};
    if (clock_getcpuclockid(process, &clock) == 0) clock_gettime(clock, &time);
    std::ifstream file("/proc/" + std::to_string(process) + "/stat");
    std::vector<std::string> const fields(std::istream_iterator<std::string>(file), {});  // see proc(5)
    return {.seconds = time.tv_sec + time.tv_nsec / 1e9,
            .page_faults = std::stod(fields.at(9)),
            .resident_mib = std::stod(fields.at(23)) * getpagesize() / (1 << 20)};
}

}  // namespace tolmo
