// The user that runs the program, and that user's preferred languages.
#pragma once

#include <string>
#include <vector>

#include <sys/types.h>

namespace tolmo {

// The user's security identifier, in the text form that the service's protocol asks for: "S-1-22-1-1000".
std::string user_id();
std::string user_id(uid_t user);

// The best first, such as "zh_TW" and "en". English is always among them.
std::vector<std::string> ui_languages();

}  // namespace tolmo
