// Where the core keeps the logins of Tailscale nodes. Such a login opens a network of the user's, and by default the core would
// use one for all profiles.
#pragma once

#include <string_view>

#include "data/value.h"

namespace tolmo {

// Gives these nodes folders that no other profile knows, also those of inline providers.
void set_tailscale_login_folders(Mapping& config, std::string_view profile);

}  // namespace tolmo
