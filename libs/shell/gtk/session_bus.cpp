/*
 * Runs a GLib main context on a separate thread and keeps all use of the connection there. The
 * thread connects first and then iterates the context until `closing_` is cancelled, so tasks
 * posted early simply wait in the context. Since tasks look at `connection_` only on that thread,
 * it needs no lock.
 */
#include "shell/gtk/session_bus.h"

#include "base/threads.h"

namespace tolmo {

namespace {

GDBusConnection* connect(GCancellable* cancel) {
    auto* address = g_dbus_address_get_for_bus_sync(G_BUS_TYPE_SESSION, cancel, nullptr);
    if (!address) return nullptr;
    auto flags = GDBusConnectionFlags(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                      G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION);
    auto* connection = g_dbus_connection_new_for_address_sync(address, flags, nullptr, cancel, nullptr);
    g_free(address);
    return connection;
}

}  // namespace

// `thread_` is the last member, so the context, the cancellable and the null connection exist
// before `run()` starts.
SessionBus::SessionBus() : thread_([this] { run(); }) {}

SessionBus::~SessionBus() {
    // Cancelling comes first: it also ends a connection attempt that hangs. The wakeup then makes
    // a blocking iteration return, or the next one if none is blocking yet.
    g_cancellable_cancel(closing_);
    g_main_context_wakeup(context_);
    thread_.join();
    g_object_unref(closing_);
    g_main_context_unref(context_);
}

void SessionBus::run() {
    set_thread_name("session-bus");
    // GDBus delivers callbacks in the context that is the thread's default when a call or
    // registration is made, so this must precede connecting.
    g_main_context_push_thread_default(context_);
    connection_ = connect(closing_);
    while (!g_cancellable_is_cancelled(closing_)) g_main_context_iteration(context_, true);
    if (connection_) {
        g_dbus_connection_close(connection_, nullptr, nullptr, nullptr);
        g_object_unref(connection_);
    }
    g_main_context_pop_thread_default(context_);
}

void SessionBus::post(std::move_only_function<void(GDBusConnection*)> task) {
    using Step = std::move_only_function<void()>;
    auto* step = new Step([this, task = std::move(task)]() mutable {
        if (connection_) task(connection_);
    });
    auto run = [](gpointer step) -> gboolean {
        run_contained(*static_cast<Step*>(step));
        return G_SOURCE_REMOVE;
    };
    auto* source = g_idle_source_new();
    // Idle sources normally rank below others. At default priority tasks take turns with bus
    // traffic, and sources of equal priority run in the order they were attached.
    g_source_set_priority(source, G_PRIORITY_DEFAULT);
    // GLib calls the deleter when the source is destroyed, so a step is freed even if it never
    // ran.
    g_source_set_callback(source, run, step, [](gpointer step) { delete static_cast<Step*>(step); });
    g_source_attach(source, context_);
    g_source_unref(source);
}

void export_object(GDBusConnection* connection, char const* path, char const* xml,
                   GDBusInterfaceVTable const& handlers, void* self) {
    // `xml` must be well formed and hold an interface. GDBus keeps its own reference to the
    // description and copies the handlers, so a temporary table will do, but `self` is stored as a
    // bare pointer.
    auto* node = g_dbus_node_info_new_for_xml(xml, nullptr);
    g_dbus_connection_register_object(connection, path, node->interfaces[0], &handlers, self, nullptr,
                                      nullptr);
    g_dbus_node_info_unref(node);
}

}  // namespace tolmo
