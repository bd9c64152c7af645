// Prepares the user's home folder at the program's start, before anything is read from it.
#pragma once

#include "base/failure.h"

namespace tolmo {

// Creates the folders and configuration files that are missing, and sees to it that the settings name a
// core that ships with the program. What is there already stays as it is.
Result<> init_app_home();

}  // namespace tolmo
