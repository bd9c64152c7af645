/*
 * Starts GTK itself and runs a modal dialog in a loop of its own; "%s" keeps a percent sign in the
 * text literal.
 */
#include "shell/gtk/error_box.h"

#include <gtk/gtk.h>

namespace tolmo {

void show_error_box(std::string const& title, std::string const& text) {
    if (!gtk_init_check(nullptr, nullptr)) return;
    auto* box = gtk_message_dialog_new(nullptr, GTK_DIALOG_MODAL, GTK_MESSAGE_ERROR, GTK_BUTTONS_OK, "%s",
                                       text.c_str());
    gtk_window_set_title(GTK_WINDOW(box), title.c_str());
    gtk_dialog_run(GTK_DIALOG(box));
    gtk_widget_destroy(box);
}

}  // namespace tolmo
