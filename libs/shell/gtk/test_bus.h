// A session bus of a test's own, which stands in the environment while the object lives.
#pragma once

#include <cstdlib>
#include <string>

#include <gio/gio.h>

namespace tolmo {

class TestBus {
public:
    TestBus() {
        g_test_dbus_up(bus_);
        restore_display();
    }
    ~TestBus() {
        g_test_dbus_down(bus_);
        g_object_unref(bus_);
        restore_display();
    }
    TestBus(TestBus const&) = delete;

    char const* address() const { return g_test_dbus_get_bus_address(bus_); }

private:
    // Both of the bus's functions forget it.
    void restore_display() const { setenv("DISPLAY", display_.c_str(), 1); }

    std::string const display_ = getenv("DISPLAY");
    GTestDBus* const bus_ = g_test_dbus_new(G_TEST_DBUS_NONE);
};

}  // namespace tolmo
