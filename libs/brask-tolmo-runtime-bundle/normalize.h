// The lists that a profile has the core download lie in a place of their own, whatever the profile says.
#pragma once

#include <string>
#include <string_view>

#include "data/value.h"

namespace tolmo {

// Where the core, in the folder in which it runs, keeps the lists that the profile with this uid downloads. Another
// profile doesn't know the name, and so neither reads nor replaces them.
std::string download_folder(std::string_view profile);

// Gives each remote provider a file there, and a limit for its size. Those with the same address and path share the file, and
// so does a provider of type "file" that reads what another one with its path downloads. As all of this library, it expects
// the keys in their usual spelling (brask-tolmo-config-render/config_keys.h).
void normalize_runtime_providers(Mapping& config, std::string_view profile);

}  // namespace tolmo
