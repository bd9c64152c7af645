// The commands that the page can call, by the area in whose file they stand.
//
//     CommandDispatch commands(grants, services, all_commands(), pool);
#pragma once

#include "ipc/command.h"

namespace tolmo {

std::span<Command const> app_commands();
std::span<Command const> backup_commands();
std::span<Command const> config_commands();
std::span<Command const> core_api_commands();
std::span<Command const> core_commands();
std::span<Command const> desktop_commands();
std::span<Command const> dns_commands();
std::span<Command const> listener_commands();
std::span<Command const> media_commands();
std::span<Command const> network_commands();
std::span<Command const> notice_commands();
std::span<Command const> profile_commands();
std::span<Command const> proxy_commands();
std::span<Command const> runtime_commands();
std::span<Command const> service_commands();
std::span<Command const> system_commands();
std::span<Command const> update_commands();

std::vector<std::span<Command const>> all_commands();

}  // namespace tolmo
