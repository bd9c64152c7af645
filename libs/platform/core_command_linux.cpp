/*
 * Builds the core's environment from a short list of permitted names and one prefix, so that other
 * variables of this process stay out.
 */
#include "platform/core_command.h"

#include <algorithm>
#include <string_view>

#include <unistd.h>

#include "platform/network.h"

namespace tolmo {

std::map<std::string, std::string> core_environment() {
    constexpr std::string_view known[] = {"PATH", "SSL_CERT_FILE", "SSL_CERT_DIR", "TZ"};
    std::map<std::string, std::string> variables;
    for (auto** entry = environ; *entry; ++entry) {
        std::string_view const text = *entry;
        auto const name = text.substr(0, text.find('='));
        // An entry without "=" is its own name and is skipped, while "TZ=" passes with an empty
        // value.
        if (name.size() < text.size() && (std::ranges::count(known, name) || name.starts_with("TOLMO_CORE_")))
            variables.emplace(name, text.substr(name.size() + 1));
    }
    if (new_interfaces_can_have_ipv6()) variables.emplace("SKIP_SYSTEM_IPV6_CHECK", "1");
    return variables;
}

}  // namespace tolmo
