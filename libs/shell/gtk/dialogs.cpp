/*
 * Shows a message or a file chooser without blocking, and gives the answer to a callback.
 * show_dialog() builds the widget and hands one OpenDialog to two signal handlers: on_response()
 * fills in the answer and destroys the widget, and on_destroy() passes the answer on and frees the
 * state. As each end leads through "destroy", a dialog that is cancelled, closed or destroyed with
 * its parent is answered too, with an empty list.
 */
#include "shell/gtk/dialogs.h"

#include <filesystem>

#include <gtk/gtk.h>

#include "base/ascii_lower.h"
#include "base/threads.h"
#include "base/utf8.h"

namespace tolmo {

namespace {

// Lives from the dialog's creation to its "destroy" signal.
struct OpenDialog {
    std::vector<std::string> buttons;
    std::string extension;  // ".zip", which a new file's name must have
    DialogAnswered answered;
    std::vector<std::string> answer;
};

// Gives null if none of the program's windows is active; the dialog then has no parent. Other
// dialogs are passed over, because a new one would be destroyed along with its parent. The list is
// freed, but not the windows in it.
GtkWindow* active_window() {
    GtkWindow* active = nullptr;
    auto* windows = gtk_window_list_toplevels();
    for (auto* at = windows; at; at = at->next)
        if (gtk_window_is_active(GTK_WINDOW(at->data)) && !GTK_IS_DIALOG(at->data))
            active = GTK_WINDOW(at->data);
    g_list_free(windows);
    return active;
}

// "zip" gives "*.[zZ][iI][pP]": the toolkit's patterns are case-sensitive.
std::string pattern_for(std::string_view extension) {
    if (extension == "*") return "*";
    std::string pattern = "*.";
    for (char c : ascii_lower(extension))
        pattern += g_ascii_isalpha(c) ? fmt::format("[{}{}]", c, g_ascii_toupper(c)) : std::string(1, c);
    return pattern;
}

// A folder that exists is opened itself. Otherwise a save dialog splits the path: "/tmp/new.zip"
// gives the folder "/tmp" and the name "new.zip", and a bare "new.zip" starts in the home folder.
// When opening, a relative path is ignored.
void suggest_path(GtkFileChooser* chooser, std::filesystem::path const& path, bool saves) {
    // With an error code, a path that can't be examined counts as no folder instead of throwing.
    std::error_code unknown;
    if (path.is_absolute() && is_directory(path, unknown)) {
        gtk_file_chooser_set_current_folder(chooser, path.c_str());
    } else if (saves) {
        gtk_file_chooser_set_current_folder(
            chooser, path.is_absolute() ? path.parent_path().c_str() : g_get_home_dir());
        gtk_file_chooser_set_current_name(chooser, path.filename().c_str());
    } else if (path.is_absolute()) {
        gtk_file_chooser_set_filename(chooser, path.c_str());
    }
}

GtkWidget* new_file_chooser(Dialog const& dialog) {
    bool saves = dialog.kind == Dialog::Kind::Save;
    auto action = saves            ? GTK_FILE_CHOOSER_ACTION_SAVE
                  : dialog.folders ? GTK_FILE_CHOOSER_ACTION_SELECT_FOLDER
                                   : GTK_FILE_CHOOSER_ACTION_OPEN;
    // These are GTK's own labels, so its catalogue translates them.
    auto translated = [](char const* label) { return g_dgettext("gtk30", label); };
    auto* widget =
        gtk_file_chooser_dialog_new(nullptr, nullptr, action, translated("_Cancel"), GTK_RESPONSE_CANCEL,
                                    translated(saves ? "_Save" : "_Open"), GTK_RESPONSE_ACCEPT, nullptr);
    gtk_dialog_set_default_response(GTK_DIALOG(widget), GTK_RESPONSE_ACCEPT);
    auto* chooser = GTK_FILE_CHOOSER(widget);
    gtk_file_chooser_set_do_overwrite_confirmation(chooser, true);
    // GTK doesn't allow several files in a save dialog.
    gtk_file_chooser_set_select_multiple(chooser, dialog.multiple && !saves);
    for (auto const& [name, extensions] : dialog.filters) {
        auto* filter = gtk_file_filter_new();
        gtk_file_filter_set_name(filter, name.c_str());
        for (auto const& extension : extensions)
            gtk_file_filter_add_pattern(filter, pattern_for(extension).c_str());
        // The chooser takes over the new filter's floating reference, so nothing is released here.
        gtk_file_chooser_add_filter(chooser, filter);
    }
    if (!dialog.text.empty()) suggest_path(chooser, dialog.text, saves);
    return widget;
}

// A button's response is its index.
GtkWidget* new_question(Dialog const& dialog) {
    // The text goes in through "%s", as a percent sign in it would otherwise be read as a format.
    // Without buttons of its own the box gets GTK's OK, whose response is negative, so its answer
    // stays empty.
    auto* box = gtk_message_dialog_new(nullptr, GTK_DIALOG_MODAL, GTK_MESSAGE_INFO,
                                       dialog.buttons.empty() ? GTK_BUTTONS_OK : GTK_BUTTONS_NONE, "%s",
                                       repair_utf8(dialog.text).c_str());
    for (int index = 0; auto const& button : dialog.buttons)
        gtk_dialog_add_button(GTK_DIALOG(box), button.c_str(), index++);
    return box;
}

// One filter with one extension leaves no doubt: "ZIP" gives ".zip". With several, or with "*",
// the typed name is left as it is.
std::string wanted_extension(Dialog const& dialog) {
    bool is_certain = dialog.kind == Dialog::Kind::Save && dialog.filters.size() == 1 &&
                      dialog.filters[0].extensions.size() == 1 && dialog.filters[0].extensions[0] != "*";
    return is_certain ? "." + ascii_lower(dialog.filters[0].extensions[0]) : "";
}

std::vector<std::string> chosen_paths(GtkFileChooser* chooser) {
    std::vector<std::string> paths;
    auto* names = gtk_file_chooser_get_filenames(chooser);
    for (auto* at = names; at; at = at->next) paths.emplace_back(static_cast<char const*>(at->data));
    g_slist_free_full(names, g_free);
    return paths;
}

// Adds the extension that the typed name lacks: without it, no dialog that asks for such a file would show it.
bool complete_name(GtkFileChooser* chooser, std::string const& extension) {
    // An extension is set for save dialogs alone, and only these have a typed name to read.
    if (extension.empty()) return false;
    std::unique_ptr<char, decltype(&g_free)> typed(gtk_file_chooser_get_current_name(chooser), g_free);
    std::string const name(typed.get());
    // Compared in lower case, so "Photo.ZIP" stays, while "photo" becomes "photo.zip".
    if (ascii_lower(name).ends_with(extension)) return false;
    gtk_file_chooser_set_current_name(chooser, (name + extension).c_str());
    return true;
}

void on_response(GtkWidget* widget, int response, OpenDialog* open) {
    if (response == GTK_RESPONSE_ACCEPT && complete_name(GTK_FILE_CHOOSER(widget), open->extension)) {
        // This enters on_response() again with the completed name, to which nothing is added the
        // second time. That inner call may already have destroyed the dialog and freed `open`, so
        // neither may be touched after it.
        gtk_dialog_response(GTK_DIALOG(widget), response);  // asks whether to replace a file of that name
        return;
    }
    if (response == GTK_RESPONSE_ACCEPT) open->answer = chosen_paths(GTK_FILE_CHOOSER(widget));
    // GTK's own responses, such as cancel or a closed window, are negative, so from 0 up it is an
    // index into the buttons.
    if (response >= 0) open->answer = {open->buttons.at(response)};
    // Runs on_destroy() before it returns, which frees `open`; it has to stay the last step.
    gtk_widget_destroy(widget);
}

void on_destroy(GtkWidget* widget, OpenDialog* ended) {
    std::unique_ptr<OpenDialog> open(ended);
    // Both handlers hold this pointer, so they are removed before it is freed at the end.
    g_signal_handlers_disconnect_by_data(widget, ended);
    run_contained([&] { open->answered(std::move(open->answer)); });
}

}  // namespace

void show_dialog(Dialog const& dialog, DialogAnswered answered) {
    auto* widget = dialog.kind == Dialog::Kind::Message ? new_question(dialog) : new_file_chooser(dialog);
    auto* window = GTK_WINDOW(widget);
    if (!dialog.title.empty()) gtk_window_set_title(window, dialog.title.c_str());
    gtk_window_set_transient_for(window, active_window());
    gtk_window_set_destroy_with_parent(window, true);
    gtk_window_set_modal(window, true);
    // Owned by the "destroy" handler from here on. The buttons are copied, since `dialog` needn't
    // outlive this call.
    auto* open = new OpenDialog{dialog.buttons, wanted_extension(dialog), std::move(answered)};
    g_signal_connect(widget, "response", G_CALLBACK(on_response), open);
    g_signal_connect(widget, "destroy", G_CALLBACK(on_destroy), open);
    gtk_window_present(window);
}

}  // namespace tolmo
