// Whether the user can see the main window.
#pragma once

#include "data/enumeration.h"
#include "shell/shell.h"

namespace tolmo {

enum class MainWindowState : std::uint8_t { VisibleFocused, VisibleUnfocused, Minimized, Hidden, NotExist };
constexpr auto words(MainWindowState) { return words_as_named<MainWindowState>(); }

// Only on the event loop's thread.
inline MainWindowState main_window_state(Shell& shell) {
    using enum MainWindowState;
    auto const* window = shell.window(main_window);
    if (!window) return NotExist;
    if (window->minimized()) return Minimized;
    if (!window->visible()) return Hidden;
    return window->focused() ? VisibleFocused : VisibleUnfocused;
}

}  // namespace tolmo
