// A window without a display. Every request to it takes effect at once.
#pragma once

#include "shell/headless/headless_shell.h"

namespace tolmo {

// The shell owns it, in a map under its label. Hiding or minimizing takes the focus away, but
// showing or restoring the window doesn't give it back.
class HeadlessWindow final : public Window {
public:
    // size_ and visible_ read the member settings_, because the parameter has been moved from by
    // then; settings_ must stay declared before them.
    HeadlessWindow(HeadlessShell& shell, WindowSettings settings)
        : shell_(shell), settings_(std::move(settings)), size_(settings_.size), visible_(settings_.visible) {}

    WindowSettings const& settings() const override { return settings_; }
    bool visible() const override { return visible_; }
    bool minimized() const override { return minimized_; }
    bool focused() const override { return focused_; }
    Size outer_size() const override { return size_; }

    void show() override { visible_ = true; }
    void hide() override;
    void focus() override;
    void minimize(bool on) override;
    void keep_on_top(bool) override {}
    void resize(Size inner) override { size_ = inner; }
    void center() override {}
    void set_background(Color) override {}
    bool has_devtools() const override { return devtools_; }
    void show_devtools(bool on) override { devtools_ = on; }
    void close() override;
    // Deletes this object before it returns, so nothing may use the window afterwards.
    void destroy() override { shell_.remove(*this); }

    // As when the user focuses this window or another one.
    void set_focused(bool focused);
    Value state() const;

private:
    HeadlessShell& shell_;
    // Const, so the label stays the key under which remove() finds the window.
    WindowSettings const settings_;
    Size size_;
    bool visible_;
    bool minimized_ = false;
    bool focused_ = false;
    bool devtools_ = false;
};

}  // namespace tolmo
