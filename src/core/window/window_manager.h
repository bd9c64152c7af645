// Shows, hides and destroys the main window:
//
//     windows.show_main_window();    // creates it if there is none
//
// Callable from any thread. Each operation runs as one step on the event loop's thread, so the window
// can't change between the look at its state and the action. Failures are logged.
#pragma once

#include "base/rate_limit.h"
#include "data/enumeration.h"
#include "shell/shell.h"

namespace tolmo {

class Config;
class PageEvents;

enum class WindowOperationResult : std::uint8_t { Shown, Hidden, Created, Destroyed, Failed, NoAction };
constexpr auto words(WindowOperationResult) { return words_as_named<WindowOperationResult>(); }

class WindowManager {
public:
    struct Needs {
        Shell& shell;
        Config& config;
        PageEvents& events;  // is told when the window's page has gone
        // Both are called on the event loop's thread.
        std::function<void()> on_shown;    // an existing window was brought back
        std::function<void()> start_anew;  // the window needs a new process, see Shell::is_outdated()
    };
    explicit WindowManager(Needs needs) : needs_(std::move(needs)) {}

    WindowOperationResult show_main_window();
    // Does nothing within 625 ms of the last show or toggle.
    WindowOperationResult toggle_main_window();
    WindowOperationResult destroy_main_window();

    // Creates the window hidden, from the latest settings, unless it exists. It shows itself when its page
    // has loaded. Returns whether there is a window now; `should_create` is false at a silent start.
    bool create_main_window(bool should_create);

private:
    WindowOperationResult show();
    WindowOperationResult toggle();
    WindowOperationResult activate_main_window(Window& window) const;

    Needs const needs_;
    RateLimit toggles_{std::chrono::milliseconds(625)};
};

}  // namespace tolmo
