// The shell without a display. What a page and a user would do is done by functions, and what
// they would see is reported to an `Outside`.
#pragma once

#include <deque>
#include <map>

#include "data/value.h"
#include "shell/headless/headless_desktop.h"
#include "shell/shell.h"

namespace tolmo {

class HeadlessWindow;

class HeadlessShell final : public Shell {
public:
    // Called from any thread.
    class Outside {
    public:
        virtual ~Outside() = default;
        virtual void on_event(std::string_view name, std::string_view json) = 0;
        virtual void on_message(std::uint64_t channel, std::string_view json,
                                std::move_only_function<void(bool)> taken) = 0;
        // What the program does to the desktop: {"shell":"notification","title":…}
        virtual void on_desktop(Value what) = 0;
    };

    explicit HeadlessShell(Outside& outside);
    ~HeadlessShell() override;

    int run(ShellEvents& events) override;
    void exit(int code) override;
    void post(std::move_only_function<void()> task) override;
    void started() override;
    Result<Window*> create_window(WindowSettings settings) override;
    Window* window(std::string_view label) override;
    void emit(std::string event, std::string json) override;
    TrayIcon& tray() override { return tray_; }
    GlobalKeys& keys() override { return keys_; }
    Desktop& desktop() override { return desktop_; }

    // What the outside does. From any thread, unless said otherwise.

    // The user asks for an orderly quit. If that is refused it ends all the same, with 1.
    void quit();
    // The session ends: the program isn't asked.
    void end_session();

    // The rest only on the event loop's thread.

    // A call from the page of the main window. One that comes before the program has made that
    // window waits for it; without a window, calls fail.
    void call(PageCall call);
    void when_started(std::move_only_function<void()> then);
    // Windows, tray, keys, clipboard, theme and notifications.
    Value state() const;

    Result<> click_tray();
    Result<> open_tray_menu();
    Result<> click_menu(std::string_view item, std::string_view within);
    Result<> press_key(std::string const& shortcut);
    Result<> close_window(std::string_view label);
    Result<> set_focus(std::string_view label, bool focused);
    void open_links(std::vector<std::string> urls);
    Result<> answer(std::uint64_t dialog, std::vector<std::string> value);

private:
    friend HeadlessWindow;
    class MainPage;

    void end(int code);
    void run_task(std::move_only_function<void()>& task);
    void deliver_early_calls();
    void remove(HeadlessWindow const& window);

    Outside& outside_;
    ShellEvents* events_ = nullptr;
    HeadlessTray tray_;
    HeadlessKeys keys_;
    HeadlessDesktop desktop_;

    std::map<std::string, std::unique_ptr<HeadlessWindow>, std::less<>> windows_;
    std::vector<PageCall> early_calls_;
    std::vector<std::move_only_function<void()>> awaiting_start_;
    bool started_ = false;
    bool must_end_ = false;  // no client is left to ask again
    std::optional<int> exit_code_;

    std::mutex mutex_;
    std::condition_variable posted_;
    std::deque<std::move_only_function<void()>> tasks_;
    std::shared_ptr<Page> page_;  // of the main window
    bool ended_ = false;
};

}  // namespace tolmo
