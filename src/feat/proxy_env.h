// The commands that send a terminal's programs through the core.
#pragma once

#include "base/wait.h"

namespace tolmo {

class Config;
class Shell;
namespace corelink {
class Mihomo;
}

// Copies them to the clipboard, in the syntax that the setting `env_type` names.
Result<> copy_brask_env(Config& config, corelink::Mihomo& core, Shell& shell, Wait const& wait);

}  // namespace tolmo
