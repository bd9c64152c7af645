// What the machine and its operating system are called.
#pragma once

#include <optional>
#include <string>

namespace tolmo {

std::string host_name();
std::string system_name();                    // "Linux"
std::string processor_architecture();         // "x86_64"
std::optional<std::string> system_version();  // "Debian GNU/Linux 12 (bookworm)"
std::optional<std::string> kernel_version();

}  // namespace tolmo
