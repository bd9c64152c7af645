// What the desktop tells when the user has clicked something of the program's outside its windows. Called on the
// session bus's thread.
#pragma once

#include <functional>
#include <string>

namespace tolmo {

struct ClickEvents {
    std::function<void()> clicked;
    // Some desktops give this before the click, see Shell::accept_activation().
    std::function<void(std::string token)> activation;
};

}  // namespace tolmo
