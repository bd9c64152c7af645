// The desktop as the program sees it: an event loop, windows with pages that call the program, and
// what surrounds them. One build shows real windows (shell/gtk), the other has no display and is
// driven through text (shell/headless).
//
// The thread that creates the shell is the event loop's. While the loop runs, that thread never
// waits; others `post` to it, or `ask` it and wait for the answer. Before the loop starts and after
// it has ended the thread may block, and no other thread may ask.
#pragma once

#include <future>
#include <optional>
#include <string>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

#include "base/failure.h"
#include "shell/desktop.h"
#include "shell/page.h"
#include "shell/window.h"

namespace tolmo {

// What the shell tells the program, always on the event loop's thread.
class ShellEvents {
public:
    virtual ~ShellEvents() = default;

    // The loop runs.
    virtual void on_ready() {}

    // A page calls. Only short commands may be carried out right here.
    virtual void on_call(PageCall call) = 0;

    // An exit was requested: by exit(code), or, without a code, because the last window has closed.
    // Returning false keeps the program running.
    virtual bool on_exit_wanted(std::optional<int> /*code*/) { return true; }
    // The user asks for an orderly quit. The program either reaches exit(code), or calls `refused`,
    // on any thread, and goes on.
    virtual void on_quit(std::move_only_function<void()> refused) { refused(); }
    // The loop has ended, perhaps without asking, as when the session ends. Here the thread may
    // block for a few seconds.
    virtual void on_exit() {}

    // The button in the title bar, or Window::close(). False keeps the window.
    virtual bool on_close_wanted(Window&) { return true; }
    // A window that is destroyed reports the loss of the focus first.
    virtual void on_focus(Window&, bool /*gained*/) {}
    virtual void on_page_loaded(Window&) {}
    // The page's process has ended and isn't started again: it ends whenever it is, or the shell is outdated.
    virtual void on_page_failed(Window&) {}

    virtual void on_tray_click() {}  // with the left button, unless that opens the menu
    virtual void on_menu_open() {}   // the tray's menu is about to be shown
    virtual void on_menu_item(Text /*id*/, TrayIcon::Payload) {}
    virtual void on_missing_menu_item() {}  // the panel showed one that the menu no longer has
    virtual void on_key(std::string /*shortcut*/, bool /*pressed*/) {}  // false: released
    virtual void on_notification_click() {}                             // on one that the program has sent

    // Links of the program's own schemes that the user opened.
    virtual void on_links(std::vector<std::string> /*urls*/) {}
};

class Shell {
public:
    virtual ~Shell() = default;

    // Runs the event loop until the program ends; gives the exit code.
    virtual int run(ShellEvents& events) = 0;
    // Asks the program to end; it may still refuse. From any thread.
    virtual void exit(int code) = 0;

    // Runs `task` on the event loop's thread, in the order of the calls; never waits. Once the loop
    // has ended, the task is destroyed instead.
    virtual void post(std::move_only_function<void()> task) = 0;

    // The result of `question()`, called on the event loop's thread; on that thread itself, at once.
    // Fails only if the loop ends first. A question that gives a Result isn't wrapped twice.
    //     auto open = shell.ask([&] { return shell.window("main") != nullptr; });
    template <class F>
    auto ask(F question);

    // The start-up sequence is over.
    virtual void started() {}

    // Only on the event loop's thread. A label names one window at a time. The page begins to load
    // at once and is announced by on_page_loaded.
    virtual Result<Window*> create_window(WindowSettings settings) = 0;
    virtual Window* window(std::string_view label) = 0;
    // Whether an update has replaced files that a new window needs, so that only a new process can open one. From any thread.
    virtual bool is_outdated() const { return false; }

    // The desktop's permission to bring a window to the front, which it gives to what the user has clicked:
    // a launcher, a tray icon, a notification. The next Window::focus() uses it. From any thread.
    virtual void accept_activation(std::string /*token*/) {}

    // Sends every page a named event; `json` is its payload. From any thread; never waits. Without
    // a page the event is lost.
    virtual void emit(std::string event, std::string json) = 0;

    // A facility that this build of the shell lacks is a stub whose operations fail.
    virtual TrayIcon& tray() { return no_tray_; }
    virtual GlobalKeys& keys() { return no_keys_; }
    virtual Desktop& desktop() { return no_desktop_; }

private:
    TrayIcon no_tray_;
    GlobalKeys no_keys_;
    Desktop no_desktop_;
    std::thread::id const loop_thread_ = std::this_thread::get_id();
};

namespace detail {
template <class T>
struct AsResult {
    using Type = Result<T>;
};
template <class T>
struct AsResult<Result<T>> {
    using Type = Result<T>;
};

template <class F>
auto call_for_result(F& question) {
    using Answer = std::invoke_result_t<F&>;
    if constexpr (std::is_void_v<Answer>) {
        question();
        return Result<>();
    } else {
        return typename AsResult<Answer>::Type(question());
    }
}
}  // namespace detail

template <class F>
auto Shell::ask(F question) {
    using Answer = decltype(detail::call_for_result(question));
    if (std::this_thread::get_id() == loop_thread_) return detail::call_for_result(question);

    // A task that is destroyed without having run breaks its promise.
    std::promise<Answer> promise;
    auto answer = promise.get_future();
    post([&question, promise = std::move(promise)]() mutable {
        try {
            promise.set_value(detail::call_for_result(question));
        } catch (...) {
            promise.set_exception(std::current_exception());
        }
    });
    try {
        return answer.get();
    } catch (std::future_error const&) {
        return Answer(fail("the event loop has ended"));
    }
}

}  // namespace tolmo
