#include "platform/core_command.h"

#include <fstream>

namespace tolmo {

std::map<std::string, std::string> core_environment() {
    int is_disabled = 1;
    std::ifstream("/proc/sys/net/ipv6/conf/default/disable_ipv6") >> is_disabled;
    if (is_disabled) return {};
    return {{"SKIP_SYSTEM_IPV6_CHECK", "1"}};
}

}  // namespace tolmo
