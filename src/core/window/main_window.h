// The window that shows the web interface.
#pragma once

#include "shell/shell.h"

namespace tolmo {

// What the user's settings say about it.
struct MainWindowLook {
    std::string start_page;                 // a path of the page
    std::optional<std::string> theme_mode;  // "dark" or "light"; anything else follows the desktop
};

// Creates it hidden; it shows itself as soon as its page has loaded. From any thread. Logs what it does,
// also that there is to be no window yet: `should_create` is false when the user wants a silent start.
bool create_main_window(Shell& shell, bool should_create, MainWindowLook const& look);

// To be called whenever its page has loaded.
void on_main_window_page_load(Window& window);

}  // namespace tolmo
