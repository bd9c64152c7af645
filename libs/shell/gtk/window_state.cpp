#include "shell/gtk/window_state.h"

#include <cmath>

#include <gtk/gtk.h>

#include "base/files.h"
#include "data/json.h"

namespace tolmo {

namespace {

std::optional<WindowState> read_state(std::filesystem::path const& file, std::string_view label) {
    auto const all = read_json(read_text(file).value_or("")).value_or({});
    auto const& saved = all[label];
    WindowState state{.maximized = saved["maximized"].boolean(false),
                      .fullscreen = saved["fullscreen"].boolean(false)};
    for (auto [key, number] :
         {std::pair("width", &state.width), {"height", &state.height}, {"x", &state.x}, {"y", &state.y}}) {
        auto read = saved[key].integer<std::int16_t>();
        if (!read) return std::nullopt;
        *number = *read;
    }
    return state;
}

// A failure only costs the window its place.
void write_state(std::filesystem::path const& file, std::string_view label, WindowState const& state) {
    auto const read = read_json(read_text(file).value_or("")).value_or({});
    auto all = read.mapping() ? *read.mapping() : Mapping();
    all.set(label, Mapping{{"width", state.width},
                           {"height", state.height},
                           {"x", state.x},
                           {"y", state.y},
                           {"maximized", state.maximized},
                           {"fullscreen", state.fullscreen}});
    (void)save_file_atomically(file, write_json(all), {.lasting = false});
}

// Whether enough of the title bar lies on a screen to drag the window, and its size suits the screens.
bool fits_the_screens(WindowState const& state) {
    constexpr int grip_width = 100, title_height = 32;
    GdkRectangle const title_bar{state.x, state.y, state.width, title_height};
    GdkRectangle all_screens{};
    bool within_reach = false;
    auto* display = gdk_display_get_default();
    for (int i = 0; i < gdk_display_get_n_monitors(display); ++i) {
        GdkRectangle screen, seen;
        gdk_monitor_get_geometry(gdk_display_get_monitor(display, i), &screen);
        gdk_rectangle_union(&all_screens, &screen, &all_screens);
        within_reach |= gdk_rectangle_intersect(&screen, &title_bar, &seen) && seen.width >= grip_width;
    }
    return within_reach && state.height > 0 && state.width <= all_screens.width &&
           state.height <= all_screens.height;
}

}  // namespace

double page_pixel(GtkWindow* window) {
    constexpr double usual_resolution = 96;
    auto const resolution = gdk_screen_get_resolution(gtk_window_get_screen(window));
    return resolution > 0 ? resolution / usual_resolution : 1;
}

WindowState WindowState::enlarged(double times) const {
    auto state = *this;
    for (int* side : {&state.width, &state.height}) *side = static_cast<int>(std::lround(*side * times));
    return state;
}

WindowStateKeeper::WindowStateKeeper(GtkWindow* window, std::filesystem::path file, std::string label)
    : window_(window), file_(std::move(file)), label_(std::move(label)), state_(read_state(file_, label_)) {
    auto changed = [](GtkWidget*, GdkEvent*, WindowStateKeeper* self) -> gboolean {
        self->save_soon();
        return false;
    };
    for (auto signal : {"configure-event", "window-state-event"})
        g_signal_connect(window_, signal, G_CALLBACK(+changed), this);
    auto shown = [](GtkWidget*, GdkEvent*, WindowStateKeeper* self) -> gboolean {
        if (std::exchange(self->is_restoring_, false)) self->fill_screen();
        return false;
    };
    g_signal_connect(window_, "map-event", G_CALLBACK(+shown), this);
}

WindowStateKeeper::~WindowStateKeeper() {
    g_signal_handlers_disconnect_by_data(window_, this);
    if (timer_) g_source_remove(timer_);
}

void WindowStateKeeper::restore() {
    if (!state_) return;
    auto const state = state_->enlarged(page_pixel(window_));
    if (fits_the_screens(state)) {
        gtk_window_resize(window_, state.width, state.height);
        gtk_window_move(window_, state.x, state.y);
    }
    if (state_->maximized) gtk_window_maximize(window_);
    is_restoring_ = true;
}

// Once more after the window is shown, since GNOME 48 forgets what was asked for before. Full screen only now: else GNOME takes
// the height of the title from the size that the window has later.
void WindowStateKeeper::fill_screen() {
    if (state_->maximized) gtk_window_maximize(window_);
    if (state_->fullscreen) gtk_window_fullscreen(window_);
}

// Not at once: while a window is being maximised, its new place and size may be known before its new state. So a state counts
// once it has lasted.
void WindowStateKeeper::save_soon() {
    constexpr guint settling_ms = 150;
    auto settled = [](gpointer data) -> gboolean {
        auto* self = static_cast<WindowStateKeeper*>(data);
        auto const now = self->current();
        if (gdk_events_pending() || std::exchange(self->seen_, now) != now) return G_SOURCE_CONTINUE;
        self->timer_ = 0;
        self->save(now);
        return G_SOURCE_REMOVE;
    };
    if (timer_) g_source_remove(timer_);
    timer_ = g_timeout_add(settling_ms, settled, this);
}

void WindowStateKeeper::save() { save(current()); }

void WindowStateKeeper::save(std::optional<WindowState> const& now) {
    if (now && std::exchange(state_, now) != now) write_state(file_, label_, *now);
}

// The toolkit asks the X server for the place, but knows size and state from events. While some wait to be handled, as
// on a busy machine, the three may be of different times, and what is saved already is better.
std::optional<WindowState> WindowStateKeeper::current() const {
    if (file_.empty() || is_restoring_ || !gtk_widget_get_mapped(GTK_WIDGET(window_)) || gdk_events_pending())
        return std::nullopt;
    auto const flags = gdk_window_get_state(gtk_widget_get_window(GTK_WIDGET(window_)));
    if (flags & GDK_WINDOW_STATE_ICONIFIED) return std::nullopt;
    auto const pixel = page_pixel(window_);
    auto now = state_.value_or(WindowState()).enlarged(pixel);
    now.maximized = flags & GDK_WINDOW_STATE_MAXIMIZED;
    now.fullscreen = flags & GDK_WINDOW_STATE_FULLSCREEN;
    bool const fills_screen = now.maximized || now.fullscreen;
    if (!fills_screen) gtk_window_get_size(window_, &now.width, &now.height);
    if (fills_screen && !state_) gtk_window_get_default_size(window_, &now.width, &now.height);
    if (!fills_screen || !state_) gtk_window_get_position(window_, &now.x, &now.y);
    return now.enlarged(1 / pixel);
}

}  // namespace tolmo
