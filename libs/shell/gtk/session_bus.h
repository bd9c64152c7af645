// A connection to the session bus with a thread of its own:
//
//     bus.post([](GDBusConnection* connection) { g_dbus_connection_call(connection, …); });
//
// A panel fetches a menu of ten thousand items in one call, and a bus may hang; neither holds up the windows.
// The callbacks of what a task starts or registers run on the same thread.
#pragma once

#include <functional>
#include <memory>
#include <thread>

#include <gio/gio.h>

namespace tolmo {

class SessionBus {
public:
    // Connects in the background.
    SessionBus();
    // No task or callback runs afterwards: declare the bus after what they use.
    ~SessionBus();

    // From any thread; tasks run in order. Without a session bus they are dropped.
    void post(std::move_only_function<void(GDBusConnection*)> task);

private:
    void run();

    GMainContext* const context_ = g_main_context_new();
    GCancellable* const closing_ = g_cancellable_new();
    GDBusConnection* connection_ = nullptr;  // only used on the thread
    std::thread thread_;
};

// Exports the one interface that `xml` describes. GDBus refuses calls that don't fit it.
void export_object(GDBusConnection* connection, char const* path, char const* xml,
                   GDBusInterfaceVTable const& handlers, void* self);

}  // namespace tolmo
