// The installer and the uninstaller. Both ask for the administrator's rights if they lack them, print what
// went wrong, and return their exit code.
#pragma once

#include <string>
#include <vector>

namespace tolmo::service {

// --prepare-install [--core-only] --prompt TEXT [--core NAME PATH]...
int run_installer(std::vector<std::string> arguments);
int run_uninstaller(std::vector<std::string> arguments);

}  // namespace tolmo::service
