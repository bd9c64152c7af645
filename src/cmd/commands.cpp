#include "cmd/commands.h"

namespace tolmo {

std::vector<std::span<Command const>> all_commands() {
    // clang-format off
    return {
        app_commands(),
        backup_commands(),
        config_commands(),
        core_api_commands(),
        core_commands(),
        desktop_commands(),
        dns_commands(),
        listener_commands(),
        media_commands(),
        network_commands(),
        notice_commands(),
        profile_commands(),
        proxy_commands(),
        runtime_commands(),
        service_commands(),
        system_commands(),
        update_commands(),
    };
    // clang-format on
}

}  // namespace tolmo
