// The ".desktop" entries through which the desktop starts this program: from its menu, at login, and for links.
//
//     TRY(add_menu_entry());
//     TRY(register_url_scheme("brask", wait));     // a link arrives as a new start's argument
//
// They name the executable that is running now. All else in them is in brask-tolmo.desktop.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "base/wait.h"

namespace tolmo {

Result<> add_autostart_entry();
// Returns whether there was one.
Result<bool> remove_autostart_entry();
// Which program the desktop starts at login. None also if the user has switched the entry off in the desktop's settings.
enum class AutostartedProgram { None, This, Other };
AutostartedProgram autostarted_program();

Result<> add_menu_entry();
// Makes the program of the menu entry the default handler of a scheme that the entry lists.
Result<> register_url_scheme(std::string_view scheme, Wait const& wait);

// The program's picture in the desktop's menus. Notifications name it too.
Result<std::filesystem::path> program_icon();

// A program's path as the key "Exec" holds it.
Result<std::string> exec_value(std::filesystem::path const& program);

}  // namespace tolmo
