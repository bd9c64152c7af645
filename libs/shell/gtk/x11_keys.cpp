#include "shell/gtk/x11_keys.h"

#include <X11/XKBlib.h>
#include <X11/keysym.h>
#include <gdk/gdkx.h>

namespace tolmo {

namespace {

constexpr unsigned shortcut_modifiers = ControlMask | Mod1Mask | ShiftMask | Mod4Mask;

bool has_x() { return GDK_IS_X11_DISPLAY(gdk_display_get_default()); }
GdkKeymap* keymap() { return gdk_keymap_get_for_display(gdk_display_get_default()); }

unsigned keycode_of(Shortcut const& shortcut) {
    return XKeysymToKeycode(gdk_x11_get_default_xdisplay(), XStringToKeysym(shortcut.key.c_str()));
}

unsigned modifiers_of(Shortcut const& shortcut) {
    return (shortcut.control ? ControlMask : 0) | (shortcut.alt ? Mod1Mask : 0) |
           (shortcut.shift ? ShiftMask : 0) | (shortcut.super ? Mod4Mask : 0);
}

// To the X server CapsLock and NumLock are modifiers, so each combination of them needs its own grab.
std::array<unsigned, 4> lock_states() {
    unsigned const num_lock = XkbKeysymToModifiers(gdk_x11_get_default_xdisplay(), XK_Num_Lock);
    return {0, LockMask, num_lock, LockMask | num_lock};
}

void ungrab(unsigned keycode, unsigned modifiers) {
    if (keycode == 0) return;  // would mean every key
    auto* display = gdk_x11_get_default_xdisplay();
    for (auto locks : lock_states())
        XUngrabKey(display, keycode, modifiers | locks, DefaultRootWindow(display));
    XFlush(display);
}

// False if another program holds the key, which the server reports as an X error.
bool grab(unsigned keycode, unsigned modifiers) {
    auto* display = gdk_x11_get_default_xdisplay();
    gdk_x11_display_error_trap_push(gdk_display_get_default());
    for (auto locks : lock_states())
        XGrabKey(display, keycode, modifiers | locks, DefaultRootWindow(display), false, GrabModeAsync,
                 GrabModeAsync);
    if (gdk_x11_display_error_trap_pop(gdk_display_get_default()) == 0) return true;
    ungrab(keycode, modifiers);
    return false;
}

// Whether a key that seems to be held must have been released since its last press: repeated presses come sooner.
// Under Wayland, the release is missing if the press has hidden the window.
bool has_missed_release(std::uint32_t since_press) {
    constexpr unsigned tolerance = 500;  // ms
    unsigned delay = 0, interval = 0;
    return XkbGetAutoRepeatRate(gdk_x11_get_default_xdisplay(), XkbUseCoreKbd, &delay, &interval) &&
           since_press > delay + interval + tolerance;
}

}  // namespace

// Sees every X event before the toolkit does. That gets its own keys through the input extension, so plain key
// events are those of our grabs.
struct X11Keys::Filter {
    static GdkFilterReturn see(GdkXEvent* native, GdkEvent*, gpointer keys) {
        auto const& event = *static_cast<XEvent*>(native);
        if (event.type != KeyPress && event.type != KeyRelease) return GDK_FILTER_CONTINUE;
        bool const ours = static_cast<X11Keys*>(keys)->on_key_event(
            event.xkey.keycode, event.xkey.state & shortcut_modifiers, event.type == KeyPress,
            static_cast<std::uint32_t>(event.xkey.time));
        return ours ? GDK_FILTER_REMOVE : GDK_FILTER_CONTINUE;
    }
};

X11Keys::X11Keys(OnKey on_key) : on_key_(std::move(on_key)) {
    if (!has_x()) return;
    // Otherwise a held key sends a release before each repeated press.
    XkbSetDetectableAutoRepeat(gdk_x11_get_default_xdisplay(), true, nullptr);
    gdk_window_add_filter(gdk_get_default_root_window(), Filter::see, this);
    auto changed = [](GdkKeymap*, X11Keys* self) { self->follow_new_layout(); };
    g_signal_connect(keymap(), "keys-changed", G_CALLBACK(+changed), this);
}

X11Keys::~X11Keys() {
    if (!has_x()) return;
    g_signal_handlers_disconnect_by_data(keymap(), this);
    gdk_window_remove_filter(gdk_get_default_root_window(), Filter::see, this);
    (void)remove_all();
}

Result<bool> X11Keys::registered(std::string const& shortcut) {
    return grabs_.contains(TRY(parse_shortcut(shortcut)));
}

Result<> X11Keys::add(std::string const& text) {
    auto const shortcut = TRY(parse_shortcut(text));
    if (!has_x()) return fail("global shortcuts need an X server");
    if (grabs_.contains(shortcut)) return fail("the shortcut \"{}\" is registered already", text);
    Grab added{text, keycode_of(shortcut), modifiers_of(shortcut)};
    if (added.keycode == 0) return fail("the keyboard has no key for the shortcut \"{}\"", text);
    if (!grab(added.keycode, added.modifiers)) return fail("another program holds the shortcut \"{}\"", text);
    grabs_.emplace(shortcut, std::move(added));
    return {};
}

Result<> X11Keys::remove(std::string const& text) {
    auto removed = grabs_.extract(TRY(parse_shortcut(text)));
    if (!removed) return fail("the shortcut \"{}\" is not registered", text);
    ungrab(removed.mapped().keycode, removed.mapped().modifiers);
    return {};
}

Result<> X11Keys::remove_all() {
    for (auto const& [shortcut, removed] : std::exchange(grabs_, {}))
        ungrab(removed.keycode, removed.modifiers);
    return {};
}

// Under Wayland the X server gets only those keys that are meant for an X11 window.
bool X11Keys::work_everywhere() const { return has_x() && !std::getenv("WAYLAND_DISPLAY"); }

// A release counts whatever the modifiers are by then: they are often released first.
bool X11Keys::on_key_event(unsigned keycode, unsigned modifiers, bool pressed, std::uint32_t time) {
    std::vector<std::pair<std::string, bool>> events;  // collected first, since the callback may remove grabs
    for (auto& [shortcut, held] : grabs_) {
        if (held.keycode != keycode || (pressed ? held.modifiers != modifiers : !held.is_down)) continue;
        if (pressed && held.is_down && has_missed_release(time - held.pressed_at))
            events.emplace_back(held.text, false);
        held.is_down = pressed;
        if (pressed) held.pressed_at = time;
        events.emplace_back(held.text, pressed);
    }
    for (auto const& [shortcut, is_press] : events) on_key_(shortcut, is_press);
    return !events.empty();
}

// Two keys may have swapped places, so all moved grabs end before the new ones begin.
void X11Keys::follow_new_layout() {
    for (auto& [shortcut, held] : grabs_)
        if (held.keycode != keycode_of(shortcut)) ungrab(std::exchange(held.keycode, 0), held.modifiers);
    for (auto& [shortcut, held] : grabs_) {
        auto const keycode = keycode_of(shortcut);
        if (held.keycode != keycode && grab(keycode, held.modifiers)) held.keycode = keycode;
    }
}

}  // namespace tolmo
