// The shell of a real desktop: windows of GTK whose pages run in WebKit.
#pragma once

#include <deque>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <mutex>

#include "shell/gtk/gtk_desktop.h"
#include "shell/session_end.h"
#include "shell/shell.h"

struct _GMainLoop;
struct _WebKitWebContext;
struct _WebKitWebView;

namespace tolmo {

class AppActions;
class BusTray;
class Notifications;
class PageWindow;
class X11Keys;

struct GtkShellSettings {
    std::string name;   // by which the desktop knows the program
    std::string title;  // by which the user knows it
    std::string tray_id;
    std::string icon;                 // of its windows: a whole PNG file
    std::filesystem::path icon_file;  // of its notifications
    // The files of the page; called on the event loop's thread.
    std::function<std::optional<PageFile>(std::string_view path)> files;
    std::filesystem::path page_data, page_cache;  // where the page's own storage lies
    std::filesystem::path window_state;           // a file; empty: nothing is remembered
    std::vector<std::string> languages;           // the user's, the most preferred first
    bool automated = false;                       // a WebDriver may drive the main window
};

class GtkShell final : public Shell {
public:
    // Fails where there is no display.
    static Result<std::unique_ptr<GtkShell>> open(GtkShellSettings settings);
    ~GtkShell() override;

    int run(ShellEvents& events) override;
    void exit(int code) override;
    void post(std::move_only_function<void()> task) override;
    Result<Window*> create_window(WindowSettings settings) override;
    Window* window(std::string_view label) override;
    bool is_outdated() const override;
    void accept_activation(std::string token) override;
    void emit(std::string event, std::string json) override;
    TrayIcon& tray() override;
    GlobalKeys& keys() override;
    GtkDesktop& desktop() override { return desktop_; }

    // For the windows and pages, on the event loop's thread.

    // Calls the program. An exception must not reach the toolkit, so it ends here.
    void tell(std::move_only_function<void(ShellEvents&)> what);
    void tell_later(std::move_only_function<void(ShellEvents&)> what);  // from any thread
    void remove(PageWindow& window);
    std::string take_activation() { return std::exchange(activation_, {}); }
    std::string const& bus_name() const { return bus_name_; }  // empty until there is a connection
    GtkShellSettings const& settings() const { return settings_; }
    // Created with the first window.
    _WebKitWebContext* web_context();
    _WebKitWebView* any_view();

private:
    explicit GtkShell(GtkShellSettings settings);

    bool run_tasks();  // whether more are waiting
    void end(int code);
    void report_exit();
    void follow_end_of_session();
    void export_actions();

    GtkShellSettings const settings_;
    bool const was_outdated_at_start_;  // then a new start doesn't help
    _GMainLoop* const loop_;
    ShellEvents* events_ = nullptr;
    _WebKitWebContext* web_context_ = nullptr;
    std::map<std::string, std::unique_ptr<PageWindow>, std::less<>> windows_;
    std::optional<int> exit_code_;
    std::string activation_;  // a token
    std::string bus_name_;

    std::mutex mutex_;
    std::deque<std::move_only_function<void()>> tasks_;
    bool awake_ = false;  // the loop knows of the tasks
    bool ended_ = false;

    std::unique_ptr<Notifications> const notifications_;
    std::unique_ptr<AppActions> const actions_;
    std::unique_ptr<BusTray> const tray_;  // its thread uses what stands above, so it goes first
    std::unique_ptr<X11Keys> const keys_;
    GtkDesktop desktop_;
    std::optional<SessionEnd> session_end_;
};

}  // namespace tolmo
