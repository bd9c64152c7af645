// Remembers a window's size, place and maximised state in a JSON file, by the window's label:
//
//     {"main":{"width":940,"height":700,"x":40,"y":60,"maximized":false,"fullscreen":false}}
//
// Size and place are those of the window when it is neither maximised nor full screen: the size in the page's pixels, so
// that the page looks the same after another scaling was chosen, and the place in the toolkit's.
// Whether it was visible is not restored: it would show before its page has loaded.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

struct _GtkWindow;

namespace tolmo {

// How many of the toolkit's pixels one of the page's takes. It is more than one where the desktop enlarges the texts and
// not whole windows, as Plasma does for this toolkit at 150 %: the page then enlarges itself.
double page_pixel(_GtkWindow* window);

struct WindowState {
    int width = 0, height = 0;
    int x = 0, y = 0;  // of the frame
    bool maximized = false;
    bool fullscreen = false;

    WindowState enlarged(double times) const;
    bool operator==(WindowState const&) const = default;
};

class WindowStateKeeper {
public:
    // Saves the state shortly after each change, so that it outlasts a lost display or a kill. Does nothing if
    // `file` is empty.
    WindowStateKeeper(_GtkWindow* window, std::filesystem::path file, std::string label);
    ~WindowStateKeeper();
    WindowStateKeeper(WindowStateKeeper const&) = delete;

    // Before each time that the window is shown: a window manager forgets a hidden window. A broken file leaves the
    // window as it is, and a place on no screen only its size and place: another screen may be connected now.
    void restore();
    // Before the window is hidden or destroyed.
    void save();

private:
    void save_soon();
    void save(std::optional<WindowState> const& now);
    std::optional<WindowState> current() const;  // none while it can't be told
    void fill_screen();

    _GtkWindow* const window_;
    std::filesystem::path const file_;
    std::string const label_;
    std::optional<WindowState> state_;  // as it was saved last
    std::optional<WindowState> seen_;   // when the timer last looked
    unsigned timer_ = 0;
    bool is_restoring_ = false;  // until the window is shown
};

}  // namespace tolmo
