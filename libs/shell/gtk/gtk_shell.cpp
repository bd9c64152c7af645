#include "shell/gtk/gtk_shell.h"

#include <algorithm>
#include <fstream>
#include <span>

#include <gdk/gdkx.h>
#include <gtk/gtk.h>
#include <webkit2/webkit2.h>

#include "base/threads.h"
#include "shell/gtk/app_actions.h"
#include "shell/gtk/bus_tray.h"
#include "shell/gtk/notifications.h"
#include "shell/gtk/page_window.h"
#include "shell/gtk/web_context.h"
#include "shell/gtk/x11_keys.h"

namespace tolmo {

namespace {
bool tells_of_lost_display(GLogField const& field) {
    bool const ends_with_zero = field.length == -1;
    if (field.key != std::string_view("MESSAGE") || !ends_with_zero) return false;
    std::string_view const message = static_cast<char const*>(field.value);
    constexpr std::array<std::string_view, 4> losses{
        "Lost connection to Wayland compositor", "Error reading events from display",
        "Error flushing display", "dispatching to Wayland display"};
    return std::ranges::any_of(losses, [&](auto loss) { return message.contains(loss); });
}

void use_icon(std::string const& png) {
    auto* loader = gdk_pixbuf_loader_new();
    gdk_pixbuf_loader_write(loader, reinterpret_cast<guchar const*>(png.data()), png.size(), nullptr);
    gdk_pixbuf_loader_close(loader, nullptr);
    if (auto* icon = gdk_pixbuf_loader_get_pixbuf(loader)) gtk_window_set_default_icon(icon);
    g_object_unref(loader);
}

void dismiss_dialogs() {
    auto* windows = gtk_window_list_toplevels();
    for (auto* at = windows; at; at = at->next) g_object_ref(at->data);
    for (auto* at = windows; at; at = at->next) {
        if (GTK_IS_DIALOG(at->data)) gtk_dialog_response(GTK_DIALOG(at->data), GTK_RESPONSE_DELETE_EVENT);
        g_object_unref(at->data);
    }
    g_list_free(windows);
}

// Whether other files have taken the place of the libraries that this process has loaded. A page's process would load those.
bool is_web_engine_replaced() {
    std::ifstream loaded("/proc/self/maps");
    for (std::string line; std::getline(loaded, line);)
        if (line.ends_with(" (deleted)") &&
            (line.contains("/libwebkit2gtk-") || line.contains("/libjavascriptcoregtk-")))
            return true;
    return false;
}
}  // namespace

Result<std::unique_ptr<GtkShell>> GtkShell::open(GtkShellSettings settings) {
    g_set_prgname(settings.name.c_str());
    gdk_set_allowed_backends("x11,wayland");  // only X offers global keys and a window's place
    // Else it loads a driver for OpenGL, which nothing here uses. Removed again, since children would inherit it.
    bool const is_set_by_user = getenv("GDK_GL");
    setenv("GDK_GL", "disable", 0);
    bool const has_display = gtk_init_check(nullptr, nullptr);
    if (!is_set_by_user) unsetenv("GDK_GL");
    if (!has_display) return fail("there is no display to show a window on");
    return std::unique_ptr<GtkShell>(new GtkShell(std::move(settings)));
}

GtkShell::GtkShell(GtkShellSettings settings)
    : settings_(std::move(settings)),
      was_outdated_at_start_(is_web_engine_replaced()),
      loop_(g_main_loop_new(nullptr, false)),
      notifications_(std::make_unique<Notifications>(
          settings_.title, settings_.icon_file,
          ClickEvents{
              .clicked = [this] { tell_later([](ShellEvents& events) { events.on_notification_click(); }); },
              .activation = [this](std::string token) { accept_activation(std::move(token)); }})),
      actions_(std::make_unique<AppActions>(
          [this] { tell_later([](ShellEvents& events) { events.on_quit([] {}); }); })),
      tray_(std::make_unique<BusTray>(*this)),
      keys_(std::make_unique<X11Keys>([this](std::string const& shortcut, bool pressed) {
          tell([&](ShellEvents& events) { events.on_key(shortcut, pressed); });
      })),
      desktop_([this](std::string title, std::string body) {
          notifications_->send(tray_->bus(), std::move(title), std::move(body));
      }) {
    use_icon(settings_.icon);
    follow_end_of_session();
    export_actions();
}

GtkShell::~GtkShell() {
    session_end_.reset();
    while (g_source_remove_by_user_data(this)) continue;  // the end of the session, and the call for tasks
    windows_.clear();
    if (web_context_) g_object_unref(web_context_);
    g_main_loop_unref(loop_);
}

// The session's end comes as a signal or as the loss of the display; neither asks.
void GtkShell::follow_end_of_session() {
    session_end_.emplace([this] {
        auto end = [](gpointer shell) -> gboolean {
            static_cast<GtkShell*>(shell)->end(0);
            return G_SOURCE_REMOVE;
        };
        g_idle_add_full(G_PRIORITY_DEFAULT, end, this, nullptr);  // not a task: one may be running a dialog
    });
    static GtkShell* shell;
    shell = this;
    auto* const display = gdk_display_get_default();
    if (GDK_IS_X11_DISPLAY(display)) {
        // Xlib ends the process when this returns, and the toolkit's own handler does so at once.
        XSetIOErrorHandler([](Display*) -> int {
            shell->report_exit();
            std::_Exit(0);
        });
        // A server that ends gives up its windows first. At a request for one of them, the toolkit would end the process.
        gdk_x11_display_error_trap_push(display);
        return;
    }
    // Under Wayland, the toolkit ends the process as soon as it has written one of these.
    auto const write = [](GLogLevelFlags level, GLogField const* fields, gsize count, gpointer) {
        auto const written = g_log_writer_default(level, fields, count, nullptr);
        if (std::ranges::any_of(std::span(fields, count), tells_of_lost_display)) shell->report_exit();
        return written;
    };
    g_log_set_writer_func(write, nullptr, nullptr);
}

void GtkShell::export_actions() {
    tray_->bus().post([this](GDBusConnection* connection) {
        actions_->export_on(connection);
        post([this, name = std::string(g_dbus_connection_get_unique_name(connection))] { bus_name_ = name; });
    });
}

int GtkShell::run(ShellEvents& events) {
    events_ = &events;
    post([this] { tell([](ShellEvents& events) { events.on_ready(); }); });
    if (!exit_code_) g_main_loop_run(loop_);
    report_exit();
    windows_.clear();
    return *exit_code_;
}

void GtkShell::report_exit() {
    // Dropping the queued tasks wakes the threads that wait for their results.
    std::unique_lock lock(mutex_);
    if (std::exchange(ended_, true)) return;
    auto unanswered = std::exchange(tasks_, {});
    lock.unlock();
    unanswered.clear();
    tell([](ShellEvents& events) { events.on_exit(); });
}

void GtkShell::end(int code) {
    if (exit_code_) return;
    exit_code_ = code;
    g_main_loop_quit(loop_);
    dismiss_dialogs();  // some run a loop of their own inside ours, which can't end before it
}

void GtkShell::exit(int code) {
    post([this, code] {
        tell([&](ShellEvents& events) {
            if (events.on_exit_wanted(code)) end(code);
        });
    });
}

void GtkShell::post(std::move_only_function<void()> task) {
    std::lock_guard guard(mutex_);
    if (ended_) return;
    tasks_.push_back(std::move(task));
    if (std::exchange(awake_, true)) return;
    auto run = [](gpointer shell) -> gboolean { return static_cast<GtkShell*>(shell)->run_tasks(); };
    g_idle_add_full(G_PRIORITY_DEFAULT, run, this, nullptr);
}

// Runs those that are waiting now; window events are handled before those that come meanwhile.
bool GtkShell::run_tasks() {
    std::unique_lock lock(mutex_);
    for (auto waiting = tasks_.size(); waiting > 0 && !exit_code_; --waiting) {
        auto task = std::move(tasks_.front());
        tasks_.pop_front();
        lock.unlock();
        try {
            task();
        } catch (...) {
            report_exception(std::current_exception());
        }
        task = nullptr;
        lock.lock();
    }
    return awake_ = !tasks_.empty();
}

void GtkShell::tell(std::move_only_function<void(ShellEvents&)> what) {
    if (!events_) return;
    try {
        what(*events_);
    } catch (...) {
        report_exception(std::current_exception());
    }
}

void GtkShell::tell_later(std::move_only_function<void(ShellEvents&)> what) {
    post([this, what = std::move(what)]() mutable { tell(std::move(what)); });
}

Result<Window*> GtkShell::create_window(WindowSettings settings) {
    auto label = settings.label;
    if (windows_.contains(label)) return fail("a window labelled \"{}\" exists already", label);
    dismiss_dialogs();  // one that has outlived the last window would keep the user's clicks from this one
    desktop_.use_theme(settings.theme);
    auto window = std::make_unique<PageWindow>(*this, std::move(settings));
    return windows_.emplace(label, std::move(window)).first->second.get();
}

Window* GtkShell::window(std::string_view label) {
    auto found = windows_.find(label);
    return found == windows_.end() ? nullptr : found->second.get();
}

bool GtkShell::is_outdated() const { return !was_outdated_at_start_ && is_web_engine_replaced(); }

// Until a token is used the desktop shows that something is starting. But most picks in the tray's menu show no window,
// and a panel gives a token with each.
void GtkShell::accept_activation(std::string token) {
    constexpr guint until_used_ms = 1000;
    auto give_back = [](gpointer shell) -> gboolean {
        auto const unused = static_cast<GtkShell*>(shell)->take_activation();
        if (!unused.empty()) gdk_notify_startup_complete_with_id(unused.c_str());
        return G_SOURCE_REMOVE;
    };
    post([=, this, token = std::move(token)]() mutable {
        give_back(this);
        activation_ = std::move(token);
        g_timeout_add(until_used_ms, give_back, this);
    });
}

void GtkShell::remove(PageWindow& window) {
    tell([&](ShellEvents& events) { events.on_focus(window, false); });
    windows_.erase(window.settings().label);
    if (!windows_.empty()) return;
    g_clear_object(&web_context_);  // ends the web engine's helper processes
    post([this] {
        if (!windows_.empty()) return;
        tell([&](ShellEvents& events) {
            if (events.on_exit_wanted({})) end(0);
        });
    });
}

void GtkShell::emit(std::string event, std::string json) {
    post([this, event = std::move(event), json = std::move(json), origin = CallInProgress::origin()] {
        for (auto& [label, window] : windows_) window->view().emit(event, json, origin);
    });
}

TrayIcon& GtkShell::tray() { return *tray_; }
GlobalKeys& GtkShell::keys() { return *keys_; }

_WebKitWebContext* GtkShell::web_context() {
    if (!web_context_) web_context_ = new_web_context(*this);
    return web_context_;
}

_WebKitWebView* GtkShell::any_view() {
    return windows_.empty() ? nullptr : windows_.begin()->second->view().widget();
}

}  // namespace tolmo
