/*
 * Keeps a window's flags without drawing anything, and turns changes of focus and requests to
 * close into events that are posted to the shell's loop rather than called in place.
 */
#include "shell/headless/headless_window.h"

namespace tolmo {

void HeadlessWindow::hide() {
    visible_ = false;
    set_focused(false);
}

void HeadlessWindow::focus() {
    if (visible_ && !minimized_) set_focused(true);
}

void HeadlessWindow::minimize(bool on) {
    minimized_ = on;
    if (on) set_focused(false);
}

void HeadlessWindow::set_focused(bool focused) {
    // Asking for the state it already has sends no event, so hiding an unfocused window is silent.
    if (std::exchange(focused_, focused) == focused) return;
    shell_.post([&shell = shell_, label = settings_.label, focused] {
        if (auto* window = shell.window(label)) shell.events_->on_focus(*window, focused);
    });
}

void HeadlessWindow::close() {
    // The label is copied into the task, as destroy() frees the window and its settings while the
    // task still runs.
    shell_.post([&shell = shell_, label = settings_.label] {
        auto* window = shell.window(label);
        if (window && shell.events_->on_close_wanted(*window)) window->destroy();
    });
}

Value HeadlessWindow::state() const {
    return Mapping{{"label", settings_.label}, {"title", settings_.title}, {"page", settings_.page},
                   {"visible", visible_},      {"minimized", minimized_},  {"focused", focused_},
                   {"width", size_.width},     {"height", size_.height},   {"devtools", devtools_}};
}

}  // namespace tolmo
