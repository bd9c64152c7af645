// Who runs the program, and which languages he prefers.
#pragma once

#include <string>
#include <vector>

namespace tolmo {

// The user's security identifier, in the text form that the service's protocol asks for: "S-1-22-1-1000".
std::string user_id();

// The best first, such as "zh_TW" and "en"; none if the user has named none.
std::vector<std::string> ui_languages();

}  // namespace tolmo
