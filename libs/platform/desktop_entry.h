// The ".desktop" entries through which the desktop starts this program: at login, and for links.
//
//     TRY(add_autostart_entry("Nimbro"));
//     TRY(register_url_scheme("Nimbro", schemes, wait));     // a link arrives as a new start's argument
//
// Both name the executable that is running now.
#pragma once

#include <filesystem>
#include <span>
#include <string>
#include <string_view>

#include "base/wait.h"

namespace tolmo {

// `name` is what the desktop shows.
Result<> add_autostart_entry(std::string_view name);
// Returns whether there was one.
Result<bool> remove_autostart_entry();
// Which program the desktop starts at login. None also if the user has switched the entry off in the desktop's settings.
enum class AutostartedProgram { None, This, Other };
AutostartedProgram autostarted_program();

// Makes this program the default handler of these schemes.
Result<> register_url_scheme(std::string_view name, std::span<std::string_view const> schemes,
                             Wait const& wait);

// A program's path as the key "Exec" holds it.
Result<std::string> exec_value(std::filesystem::path const& program);

}  // namespace tolmo
