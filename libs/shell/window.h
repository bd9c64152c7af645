// A window that shows a page of the program.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

namespace tolmo {

struct Size {
    int width = 0;
    int height = 0;
};

struct Color {
    std::uint8_t red = 0, green = 0, blue = 0;
};

// A part of a page, from 0 to 1 across its view.
struct PageArea {
    double left = 0, top = 0, right = 1, bottom = 1;
};

enum class Theme { System, Light, Dark };

// The label of the one window that shows the web interface. The page knows it, too.
inline constexpr std::string_view main_window = "main";

struct WindowSettings {
    std::string label;  // names the window inside the program
    std::string title;
    std::string page = "/";  // a path below `own_page`
    Size size;               // of its inside, in logical pixels
    Size least_size;
    bool visible = false;
    Theme theme = Theme::System;
    Color background;    // of the window, and of the page until it paints itself
    std::string script;  // run in the page before its own scripts
};

// Only used on the event loop's thread, and never kept: a window can close at any time, so look it
// up again by its label. `Shell::ask` does both from other threads.
class Window {
public:
    virtual ~Window() = default;

    virtual WindowSettings const& settings() const = 0;  // as it was created
    virtual bool visible() const = 0;
    virtual bool minimized() const = 0;
    virtual bool focused() const = 0;
    virtual Size outer_size() const = 0;  // in physical pixels

    virtual void show() = 0;
    virtual void hide() = 0;
    virtual void focus() = 0;
    virtual void minimize(bool on) = 0;
    virtual void keep_on_top(bool on) = 0;
    virtual void resize(Size inner) = 0;  // in logical pixels
    virtual void center() = 0;
    virtual void set_background(Color color) = 0;

    // Has a screen reader say what has appeared in the page. WebKit doesn't tell it of live regions.
    virtual void announce(std::string const& /*text*/) {}

    // Whether the page, as it is drawn now, has more than one plain colour there.
    virtual void look_at(PageArea, std::function<void(bool shows_anything)> answer) { answer(true); }

    virtual bool has_devtools() const = 0;  // whether they are open
    virtual void show_devtools(bool on) = 0;

    // What the button in its title bar does; the program may refuse.
    virtual void close() = 0;
    // Goes at once, and its page with it. The window is gone when this returns.
    virtual void destroy() = 0;
};

}  // namespace tolmo
