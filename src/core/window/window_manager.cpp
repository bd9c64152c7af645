/*
 * Decides from the main window's present state what a request to show, toggle, create or destroy
 * it has to do, and returns the outcome as a value. The public operations hand their work to the
 * shell's ask(), and show(), toggle() and activate_main_window() rely on running inside such a
 * step. Where ask() brings back no value, the caller gets Failed or false. Showing and toggling
 * share one rate limiter, and both fall back on create_main_window() when there is no window.
 */
#include "core/window/window_manager.h"

#include "brask-tolmo-logging/log.h"
#include "config/config.h"
#include "core/notify/main_window_state.h"
#include "core/notify/page_events.h"
#include "core/window/main_window.h"

namespace tolmo {

namespace {

using enum WindowOperationResult;

MainWindowLook look_of(ITolmo const& settings) {
    return {.start_page = value_of<&ITolmo::start_page>(settings).str(),
            .theme_mode = settings.theme_mode.transform(&Text::str)};
}

// Like the button in the title bar, so that the countdown to lightweight mode starts.
WindowOperationResult hide_main_window(Window& window) {
    log_debug(LogCategory::Window, "窗口可见，将隐藏窗口");
    window.close();
    log_info(LogCategory::Window, "窗口已成功隐藏");
    return Hidden;
}

}  // namespace

// The answer of admit() is dropped on purpose: a show is carried out however soon it follows a
// toggle, while a toggle can be refused.
WindowOperationResult WindowManager::show_main_window() {
    toggles_.admit();  // a toggle right afterwards must not hide the window again
    return needs_.shell.ask([&] { return show(); }).value_or(Failed);
}

WindowOperationResult WindowManager::toggle_main_window() {
    // Checked before the event loop is asked, so a refused toggle queues no step there. A second
    // toggle 300 ms after an admitted one returns NoAction and leaves the window as it is.
    if (!toggles_.admit()) {
        log_debug(LogCategory::Window, "window operation rate limited");
        return NoAction;
    }
    return needs_.shell.ask([&] { return toggle(); }).value_or(Failed);
}

WindowOperationResult WindowManager::destroy_main_window() {
    auto destroy = [&] {
        auto* window = needs_.shell.window(main_window);
        // Destroying twice in a row gives Destroyed, then Failed, and the page's end is reported
        // only the first time.
        if (!window) return Failed;
        window->destroy();
        needs_.events.on_page_gone();
        log_info(LogCategory::Window, "窗口已摧毁");
        return Destroyed;
    };
    return needs_.shell.ask(destroy).value_or(Failed);
}

bool WindowManager::create_main_window(bool should_create) {
    // show() and toggle() get here from within a step of their own, so ask() must also work when
    // it is called on the event loop's thread.
    auto create = [&] {
        // An existing window counts as success even at a silent start, where should_create is
        // false.
        if (needs_.shell.window(main_window)) return true;
        // A silent start skips this check, since it is to open no window. Otherwise the caller
        // gets false, because this process creates none any more, and show() turns that into
        // Failed.
        if (should_create && needs_.shell.is_outdated()) {
            log_info(LogCategory::Window, "The program starts anew, since an update has replaced WebKitGTK");
            needs_.start_anew();
            return false;
        }
        // The namespace has to be spelled out: the bare name would find this member function,
        // which takes one argument.
        return tolmo::create_main_window(needs_.shell, should_create,
                                         look_of(*needs_.config.settings.latest()));
    };
    return needs_.shell.ask(create).value_or(false);
}

WindowOperationResult WindowManager::show() {
    log_debug(LogCategory::Window, "开始智能显示主窗口");
    auto const state = main_window_state(needs_.shell);
    auto* window = needs_.shell.window(main_window);
    log_debug(LogCategory::Window, "窗口状态: {} | 可见: {} | 有焦点: {} | 最小化: {}", text_of(state),
              window && window->visible(), window && window->focused(), window && window->minimized());
    // Only a window that also has the focus is left alone. One that is visible behind others goes
    // on to be raised and focused.
    if (state == MainWindowState::VisibleFocused) {
        log_debug(LogCategory::Window, "窗口已经可见且有焦点，无需操作");
        return NoAction;
    }
    if (window) return activate_main_window(*window);

    log_debug(LogCategory::Window, "窗口不存在，创建新窗口");
    if (!create_main_window(true)) {
        log_warn(LogCategory::Window, "窗口创建失败");
        return Failed;
    }
    log_debug(LogCategory::Window, "窗口创建成功");
    return Created;
}

WindowOperationResult WindowManager::toggle() {
    auto const state = main_window_state(needs_.shell);
    log_debug(LogCategory::Window, "当前状态: {}", text_of(state));
    auto* window = needs_.shell.window(main_window);
    if (!window) {
        log_debug(LogCategory::Window, "窗口不存在，将创建新窗口");
        return create_main_window(true) ? Created : Failed;
    }
    // Unlike show(), this treats a visible window without the focus like a focused one: both get
    // hidden.
    if (state == MainWindowState::VisibleFocused || state == MainWindowState::VisibleUnfocused)
        return hide_main_window(*window);
    log_debug(LogCategory::Window, "窗口存在但被隐藏或最小化，将激活窗口");
    return activate_main_window(*window);
}

WindowOperationResult WindowManager::activate_main_window(Window& window) const {
    log_debug(LogCategory::Window, "开始激活窗口");
    if (window.minimized()) {
        log_debug(LogCategory::Window, "窗口已最小化，正在取消最小化");
        window.minimize(false);
    }
    window.show();
    // Raises the window even where the desktop refuses it the focus. With the second call, Xfce puts it back behind the
    // window that has the focus, so focus() comes last.
    window.keep_on_top(true);
    window.keep_on_top(false);
    window.focus();
    // Reached for existing windows only. A newly created one returns Created without this call.
    needs_.on_shown();
    log_info(LogCategory::Window, "窗口激活成功");
    return Shown;
}

}  // namespace tolmo
