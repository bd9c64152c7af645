/*
 * Carries out the program's requests to the desktop through GTK and GIO. The theme has two inputs,
 * the program's choice in theme_ and the desktop's color-scheme setting, and a change of either
 * ends in paint(), which works out afresh whether GTK prefers its dark theme. Where the setting is
 * missing, Theme::System comes out dark. Clipboard, dialogs and opening don't touch this state.
 */
#include "shell/gtk/gtk_desktop.h"

#include <gtk/gtk.h>

#include "base/threads.h"
#include "shell/gtk/dialogs.h"

namespace tolmo {

namespace {
constexpr char interface_schema[] = "org.gnome.desktop.interface";
constexpr char color_scheme[] = "color-scheme";

// Asking for a missing schema or key would end the process.
GSettings* interface_settings() {
    auto* schema =
        g_settings_schema_source_lookup(g_settings_schema_source_get_default(), interface_schema, true);
    if (!schema) return nullptr;
    bool has_scheme = g_settings_schema_has_key(schema, color_scheme);
    g_settings_schema_unref(schema);
    return has_scheme ? g_settings_new(interface_schema) : nullptr;
}
}  // namespace

GtkDesktop::GtkDesktop(Notify notify) : notify_(std::move(notify)), interface_(interface_settings()) {
    auto changed = [](GSettings*, char const*, GtkDesktop* self) { self->paint(); };
    if (interface_) g_signal_connect(interface_, "changed::color-scheme", G_CALLBACK(+changed), this);
}

GtkDesktop::~GtkDesktop() {
    if (!interface_) return;
    // The handler holds a bare pointer to this object, and the settings may outlive the reference
    // dropped here.
    g_signal_handlers_disconnect_by_data(interface_, this);
    g_object_unref(interface_);
}

bool GtkDesktop::is_light() const {
    if (!interface_) return false;
    auto* scheme = g_settings_get_string(interface_, color_scheme);
    bool light = std::string_view(scheme) != "prefer-dark";
    g_free(scheme);
    return light;
}

void GtkDesktop::use_theme(Theme theme) {
    theme_ = theme;
    paint();
}

void GtkDesktop::paint() {
    bool dark = theme_ == Theme::Dark || (theme_ == Theme::System && !is_light());
    g_object_set(gtk_settings_get_default(), "gtk-application-prefer-dark-theme", dark, nullptr);
}

Result<> GtkDesktop::copy(std::string text) {
    auto* clipboard = gtk_clipboard_get(GDK_SELECTION_CLIPBOARD);
    gtk_clipboard_set_text(clipboard, text.data(), static_cast<int>(text.size()));
    return {};
}

void GtkDesktop::paste(TextPasted pasted) {
    // GTK takes a plain function pointer, so the lambda captures nothing and the callback travels
    // on the heap as data, freed here after its one call. A null text means that the clipboard
    // offers none.
    auto received = [](GtkClipboard*, char const* text, gpointer data) {
        std::unique_ptr<TextPasted> pasted(static_cast<TextPasted*>(data));
        run_contained([&] { (*pasted)(text ? std::optional<std::string>(text) : std::nullopt); });
    };
    gtk_clipboard_request_text(gtk_clipboard_get(GDK_SELECTION_CLIPBOARD), received,
                               new TextPasted(std::move(pasted)));
}

void GtkDesktop::ask(Dialog dialog, DialogAnswered answered) { show_dialog(dialog, std::move(answered)); }

Result<> GtkDesktop::open(std::string const& what) {
    auto* file = g_file_new_for_commandline_arg(what.c_str());
    auto* address = g_file_get_uri(file);
    GError* error = nullptr;
    bool opened = g_app_info_launch_default_for_uri(address, nullptr, &error);
    g_free(address);
    g_object_unref(file);
    if (opened) return {};
    auto failure = fail("failed to open \"{}\": {}", what, error->message);
    g_error_free(error);
    return failure;
}

}  // namespace tolmo
