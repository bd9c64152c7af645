#include "brask-tolmo-sysinfo/platform.h"

#include "platform/elevation.h"
#include "platform/machine.h"

namespace tolmo {

// get_system_info says "Windows" on every system, and "Null" for a version that isn't known: scripts that call it may
// compare these. The report, which people read, has the system's real name.
Platform::Platform(std::string_view app_version)
    : system_{"Windows", system_version().value_or("Null")},
      kernel_version_(kernel_version().value_or("Null")),
      architecture_(processor_architecture()),
      app_version_(app_version),
      is_administrator_(is_elevated()) {}

SystemInfo Platform::system_info() const { return system_; }

std::uint64_t Platform::uptime() const {
    return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - started_).count();
}

std::string Platform::report(std::string_view running_mode) const {
    return fmt::format(
        "System Name: {}\n"
        "System Version: {}\n"
        "System kernel Version: {}\n"
        "System Arch: {}\n"
        "Tolmo Version: {}\n"
        "Running Mode: {}\n"
        "Is Admin: {}",
        system_name(), system_.system_version, kernel_version_, architecture_, app_version_, running_mode,
        is_administrator_);
}

}  // namespace tolmo
