// Remembers a window's size, place and maximised state in a JSON file, by the window's label:
//
//     {"main":{"width":940,"height":700,"x":40,"y":60,"maximized":false,"fullscreen":false}}
//
// Size and place are those of the window when it is neither maximised nor full screen, in logical pixels.
// Whether it was visible is not restored: it would show before its page has loaded.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

struct _GtkWindow;

namespace tolmo {

struct WindowState {
    int width = 0, height = 0;
    int x = 0, y = 0;  // of the frame
    bool maximized = false;
    bool fullscreen = false;

    bool operator==(WindowState const&) const = default;
};

class WindowStateKeeper {
public:
    // Saves the state shortly after each change, so that it outlasts a lost display or a kill. Does nothing if
    // `file` is empty.
    WindowStateKeeper(_GtkWindow* window, std::filesystem::path file, std::string label);
    ~WindowStateKeeper();
    WindowStateKeeper(WindowStateKeeper const&) = delete;

    // Before each time that the window is shown: a window manager forgets a hidden window. A broken file, or a
    // place on no screen, leaves the window as it is.
    void restore();
    // Before the window is hidden or destroyed.
    void save();

private:
    void save_soon();

    _GtkWindow* const window_;
    std::filesystem::path const file_;
    std::string const label_;
    std::optional<WindowState> state_;
    unsigned timer_ = 0;
};

}  // namespace tolmo
