// Desktop notifications, through org.freedesktop.Notifications.
#pragma once

#include <string>

#include "shell/gtk/session_bus.h"

namespace tolmo {

// Returns at once. Without a notification daemon nothing is shown.
void send_notification(SessionBus& bus, std::string sender, std::string title, std::string body);

}  // namespace tolmo
