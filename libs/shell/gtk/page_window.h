// A window of the desktop with a page in it.
#pragma once

#include "shell/gtk/page_view.h"
#include "shell/gtk/window_state.h"

struct _GtkOverlay;
struct _GtkWindow;

namespace tolmo {

// Members are initialised in the order they are declared, so `settings_` is ready before the page
// and the GtkWindow are made, and the references that `settings()` and `view()` hand out are good
// for as long as the object lives.
class PageWindow final : public Window {
public:
    PageWindow(GtkShell& shell, WindowSettings settings);
    ~PageWindow() override;

    PageView& view() { return view_; }

    WindowSettings const& settings() const override { return settings_; }
    bool visible() const override;
    bool minimized() const override;
    bool focused() const override;
    Size outer_size() const override;

    void show() override;
    void hide() override;
    void focus() override;
    void minimize(bool on) override;
    void keep_on_top(bool on) override;
    void resize(Size inner) override;
    void center() override;
    void set_background(Color color) override;
    void announce(std::string const& text) override;
    void look_at(PageArea area, std::function<void(bool)> answer) override {
        view_.look_at(area, std::move(answer));
    }
    bool has_devtools() const override;
    void show_devtools(bool on) override;
    void close() override;
    // Calling the shell is the last step here, so no member is touched after the shell has dealt
    // with the window.
    void destroy() override { shell_.remove(*this); }

private:
    void follow_desktop();
    void report_focus();
    void cancel_hiding();
    std::uint32_t mark_as_used();
    Size in_toolkit_pixels(Size of_page) const;

    GtkShell& shell_;
    WindowSettings const settings_;
    PageView view_;
    _GtkWindow* const window_;
    _GtkOverlay* const content_;              // the page, and over it what is being announced
    // Its destructor disconnects signal handlers from the GtkWindow, which must therefore still
    // exist. Being optional, it can be made after the window and ended before it.
    std::optional<WindowStateKeeper> state_;  // goes before the window
    bool reported_focus_ = false;
    unsigned hide_timer_ = 0;
};

}  // namespace tolmo
