#include "platform/machine.h"

#include <fstream>

#include <sys/utsname.h>

namespace tolmo {

namespace {
utsname names() {
    utsname names{};
    uname(&names);
    return names;
}
}  // namespace

std::string host_name() { return names().nodename; }
std::string system_name() { return names().sysname; }
std::string processor_architecture() { return names().machine; }

std::optional<std::string> kernel_version() {
    std::string release = names().release;
    return release.empty() ? std::nullopt : std::optional(release);
}

std::optional<std::string> system_version() {
    std::ifstream file("/etc/os-release");
    constexpr std::string_view key = "PRETTY_NAME=";
    for (std::string line; std::getline(file, line);) {
        if (!line.starts_with(key)) continue;
        auto name = line.substr(key.size());
        std::erase(name, '"');
        return name;
    }
    return std::nullopt;
}

}  // namespace tolmo
