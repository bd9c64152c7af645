#include "shell/gtk/page_window.h"

#include <cmath>

#include <gdk/gdkx.h>
#include <gtk/gtk.h>
#include <webkit2/webkit2.h>

#include "base/shortened.h"
#include "shell/gtk/app_actions.h"

namespace tolmo {

namespace {
GdkWindow* surface(GtkWindow* window) { return gtk_widget_get_window(GTK_WIDGET(window)); }

// While a global key is held down the keyboard is grabbed, and the toolkit takes that for a loss of the focus.
// The X server knows better. The focus lies on a child of our window.
bool has_x_input_focus(GdkWindow* window) {
    if (!window || !GDK_IS_X11_WINDOW(window)) return false;
    auto* display = gdk_window_get_display(window);
    ::Window focus = 0;
    int revert_to = 0;
    XGetInputFocus(GDK_DISPLAY_XDISPLAY(display), &focus, &revert_to);
    auto* focused = gdk_x11_window_lookup_for_display(display, focus);
    return focused && gdk_window_get_toplevel(focused) == window;
}
}  // namespace

PageWindow::PageWindow(GtkShell& shell, WindowSettings settings)
    : shell_(shell),
      settings_(std::move(settings)),
      view_(shell, settings_),
      window_(GTK_WINDOW(gtk_window_new(GTK_WINDOW_TOPLEVEL))),
      content_(GTK_OVERLAY(gtk_overlay_new())) {
    auto* page = GTK_WIDGET(view_.widget());
    gtk_window_set_title(window_, settings_.title.c_str());
    auto const size = in_toolkit_pixels(settings_.size);
    auto const least_size = in_toolkit_pixels(settings_.least_size);
    gtk_window_set_default_size(window_, size.width, size.height);
    gtk_widget_set_size_request(page, least_size.width, least_size.height);
    // What is announced takes a single pixel. The input method XIM makes GTK give the page an X11 window of its own, with a
    // hole wherever something lies over it, and there an old picture of the page would show.
    auto place = [](GtkOverlay*, GtkWidget*, GdkRectangle* area, void*) -> gboolean {
        *area = {0, 0, 1, 1};
        return true;
    };
    g_signal_connect(content_, "get-child-position", G_CALLBACK(+place), nullptr);
    gtk_container_add(GTK_CONTAINER(content_), page);
    gtk_container_add(GTK_CONTAINER(window_), GTK_WIDGET(content_));
    gtk_widget_show_all(GTK_WIDGET(content_));
    state_.emplace(window_, shell.settings().window_state, settings_.label);
    follow_desktop();
    if (settings_.visible) show();
}

PageWindow::~PageWindow() {
    cancel_hiding();
    state_->save();
    state_.reset();
    g_signal_handlers_disconnect_by_data(window_, this);
    gtk_widget_destroy(GTK_WIDGET(window_));
}

void PageWindow::follow_desktop() {
    auto closing = [](GtkWidget*, GdkEvent*, PageWindow* self) -> gboolean {
        self->close();
        return true;  // the toolkit itself closes nothing
    };
    auto focus = [](GtkWindow*, GParamSpec*, PageWindow* self) { self->report_focus(); };
    // If the focus moves to another window while a key is grabbed, "is-active" doesn't change: for the toolkit, the focus
    // was lost when the grab began. See has_x_input_focus().
    auto state = [](GtkWidget*, GdkEvent*, PageWindow* self) -> gboolean {
        self->report_focus();
        return false;
    };
    g_signal_connect(window_, "delete-event", G_CALLBACK(+closing), this);
    g_signal_connect(window_, "notify::is-active", G_CALLBACK(+focus), this);
    g_signal_connect(window_, "window-state-event", G_CALLBACK(+state), this);
}

void PageWindow::report_focus() {
    bool const gained = focused();
    if (!gained) cancel_hiding();
    if (std::exchange(reported_focus_, gained) == gained) return;
    shell_.tell([&](ShellEvents& events) { events.on_focus(*this, gained); });
}

bool PageWindow::visible() const { return gtk_widget_get_visible(GTK_WIDGET(window_)); }

bool PageWindow::minimized() const {
    if (hide_timer_) return true;  // is about to be; a second start leaves a focused window as it is
    auto* shown = surface(window_);
    return shown && gdk_window_get_state(shown) & GDK_WINDOW_STATE_ICONIFIED;
}

bool PageWindow::focused() const {
    return visible() && (gtk_window_is_active(window_) || has_x_input_focus(surface(window_)));
}

Size PageWindow::outer_size() const {
    int scale = gtk_widget_get_scale_factor(GTK_WIDGET(window_));
    GdkRectangle frame{};
    if (auto* shown = surface(window_))
        gdk_window_get_frame_extents(shown, &frame);
    else
        gtk_window_get_size(window_, &frame.width, &frame.height);
    return {frame.width * scale, frame.height * scale};
}

// Desktops leave a window in the background that was last used before another program was. The toolkit notes that time
// at clicks and keys in its own windows, but not when the user asks for the window elsewhere, as in the tray.
std::uint32_t PageWindow::mark_as_used() {
    gtk_widget_realize(GTK_WIDGET(window_));
    auto* shown = surface(window_);
    if (!GDK_IS_X11_WINDOW(shown)) return GDK_CURRENT_TIME;
    auto const now = gdk_x11_get_server_time(shown);
    gdk_x11_window_set_user_time(shown, now);
    return now;
}

void PageWindow::show() {
    cancel_hiding();
    view_.revive();
    if (!visible()) state_->restore();
    mark_as_used();
    AppActions::link(surface(window_), shell_.bus_name());
    gtk_widget_show(GTK_WIDGET(window_));
}

// Without an icon in a panel the user couldn't bring a hidden window back, so it waits in the task bar. Tiling desktops
// have none and ignore the request: a window that keeps the focus is hidden, and a second start shows it.
void PageWindow::hide() {
    state_->save();
    cancel_hiding();
    if (shell_.tray().shown()) return gtk_widget_hide(GTK_WIDGET(window_));
    minimize(true);
    if (!focused()) return;
    constexpr guint time_to_minimize = 1500;  // ms; a busy desktop needs that long
    auto hide = [](gpointer data) -> gboolean {
        auto* self = static_cast<PageWindow*>(data);
        self->hide_timer_ = 0;
        gtk_widget_hide(GTK_WIDGET(self->window_));
        return G_SOURCE_REMOVE;
    };
    hide_timer_ = g_timeout_add(time_to_minimize, hide, this);
}

void PageWindow::cancel_hiding() {
    if (hide_timer_) g_source_remove(std::exchange(hide_timer_, 0));
}

void PageWindow::focus() {
    if (!visible()) return;
    if (auto const token = shell_.take_activation(); !token.empty())
        gtk_window_set_startup_id(window_, token.c_str());
    gtk_window_present_with_time(window_, mark_as_used());
}

void PageWindow::minimize(bool on) { on ? gtk_window_iconify(window_) : gtk_window_deiconify(window_); }
void PageWindow::keep_on_top(bool on) { gtk_window_set_keep_above(window_, on); }

void PageWindow::resize(Size inner) {
    auto const size = in_toolkit_pixels(inner);
    gtk_window_resize(window_, size.width, size.height);
}

// No more than the screen has, or the page's lower end would be out of reach: at 200 %, a laptop's has 540 pixels.
Size PageWindow::in_toolkit_pixels(Size of_page) const {
    constexpr int title_height = 40;
    auto* display = gtk_widget_get_display(GTK_WIDGET(window_));
    auto* screen = gdk_display_get_primary_monitor(display);
    if (!screen) screen = gdk_display_get_monitor(display, 0);  // Wayland has no primary one
    GdkRectangle area{};
    if (screen) gdk_monitor_get_workarea(screen, &area);
    auto fitted = [pixel = page_pixel(window_)](int side, int available) {
        auto const wanted = static_cast<int>(std::lround(side * pixel));
        return available > 0 ? std::min(wanted, available) : wanted;
    };
    return {fitted(of_page.width, area.width), fitted(of_page.height, area.height - title_height)};
}

void PageWindow::center() {
    auto* display = gtk_widget_get_display(GTK_WIDGET(window_));
    auto* shown = surface(window_);
    auto* monitor =
        shown ? gdk_display_get_monitor_at_window(display, shown) : gdk_display_get_primary_monitor(display);
    if (!monitor) return gtk_window_set_position(window_, GTK_WIN_POS_CENTER);
    GdkRectangle area;
    gdk_monitor_get_workarea(monitor, &area);
    int width = 0, height = 0;
    gtk_window_get_size(window_, &width, &height);
    gtk_window_move(window_, area.x + (area.width - width) / 2, area.y + (area.height - height) / 2);
}

void PageWindow::set_background(Color color) { view_.set_background(color); }

// Screen readers say what a notification holds as soon as it is shown. Nobody sees this one.
void PageWindow::announce(std::string const& text) {
    constexpr guint until_read_s = 10;
    auto* label = gtk_label_new(shortened(text, 700, 300).c_str());  // it is laid out all the same
    atk_object_set_role(gtk_widget_get_accessible(label), ATK_ROLE_NOTIFICATION);
    gtk_widget_set_opacity(label, 0);
    gtk_overlay_add_overlay(content_, label);
    gtk_overlay_set_overlay_pass_through(content_, label, true);
    gtk_widget_show(label);
    auto remove = [](gpointer label) -> gboolean {
        gtk_widget_destroy(GTK_WIDGET(label));
        return G_SOURCE_REMOVE;
    };
    g_timeout_add_seconds_full(G_PRIORITY_DEFAULT, until_read_s, remove, g_object_ref(label), g_object_unref);
}

bool PageWindow::has_devtools() const {
    return webkit_web_inspector_get_web_view(webkit_web_view_get_inspector(view_.widget())) != nullptr;
}

void PageWindow::show_devtools(bool on) {
    auto* inspector = webkit_web_view_get_inspector(view_.widget());
    on ? webkit_web_inspector_show(inspector) : webkit_web_inspector_close(inspector);
}

// Not at once: the caller may still be using the window.
void PageWindow::close() {
    shell_.post([&shell = shell_, label = settings_.label] {
        auto* window = shell.window(label);
        shell.tell([&](ShellEvents& events) {
            if (window && events.on_close_wanted(*window)) window->destroy();
        });
    });
}

}  // namespace tolmo
