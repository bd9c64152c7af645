// A message box for a program that fails before it has a shell.
#pragma once

#include <string>

namespace tolmo {

// Returns when the user has closed it, or at once where there is no display.
void show_error_box(std::string const& title, std::string const& text);

}  // namespace tolmo
