/*
 * Runs a whole shell against a fake panel on a test bus. Once the icon registers with the panel's
 * watcher, the panel asks it for its menu's path and clicks on entry 1 there. The click comes back
 * as on_menu_item(), which notes the id and ends the run with 0. The id tells which of the two
 * menus the panel was given.
 */
#include "shell/gtk/bus_tray.h"

#include <gtest/gtest.h>

#include "base/threads.h"
#include "shell/gtk/gtk_shell.h"
#include "shell/gtk/owned_variant.h"
#include "shell/gtk/test_bus.h"

namespace tolmo {
namespace {

using namespace std::chrono_literals;

// A desktop whose panel reads the menu as soon as the icon registers, and clicks on its entry.
class BusTrayTest : public testing::Test, ShellEvents {
protected:
    // Returns what is told of the click. `panel_of_gnome`: the shell itself is the panel.
    std::string click(bool panel_of_gnome) {
        // Both runs have a GNOME shell on the bus; they differ in whether the connection that owns
        // its name is also the one that reads the menu.
        SessionBus panel, other;
        (panel_of_gnome ? panel : other).post([](GDBusConnection* connection) {
            own_name(connection, "org.gnome.Shell");
        });
        panel.post(show_panel);
        shell_ = GtkShell::open({.name = "test", .tray_id = "test"}).take();
        // If no click arrives, this ends the run with 1 after 30 seconds, so the test fails
        // instead of hanging.
        Timer limit(Clock::now() + 30s, [this] { shell_->exit(1); });
        EXPECT_EQ(shell_->run(*this), 0) << "the entry wasn't picked";
        // Ends the program while the panel's connections, which are locals, still exist, and makes
        // room for the next run.
        shell_.reset();
        return picked_;
    }

private:
    static void own_name(GDBusConnection* connection, char const* name) {
        OwnedVariant const owned(
            g_dbus_connection_call_sync(connection, "org.freedesktop.DBus", "/org/freedesktop/DBus",
                                        "org.freedesktop.DBus", "RequestName", g_variant_new("(su)", name, 0),
                                        nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr));
        ASSERT_TRUE(owned);
    }

    static void show_panel(GDBusConnection* connection) {
        constexpr char watcher[] = R"(<node><interface name="org.kde.StatusNotifierWatcher">
            <method name="RegisterStatusNotifierItem"><arg name="service" type="s"/></method></interface></node>)";
        auto registered = [](GDBusConnection* connection, char const* icon, char const*, char const*,
                             char const*, GVariant*, GDBusMethodInvocation* invocation, gpointer) {
            // Answers first: the clicks below are synchronous calls back to the icon, which would
            // otherwise still be waiting for its registration.
            g_dbus_method_invocation_return_value(invocation, nullptr);
            click_entry(connection, icon);
        };
        // The object is there before the name is taken, so whoever sees the name appear can call
        // it right away.
        export_object(connection, "/StatusNotifierWatcher", watcher, {.method_call = registered}, nullptr);
        own_name(connection, "org.kde.StatusNotifierWatcher");
    }

    static void click_entry(GDBusConnection* connection, char const* icon) {
        auto call = [&](char const* path, char const* interface, char const* method, GVariant* arguments) {
            return OwnedVariant(g_dbus_connection_call_sync(connection, icon, path, interface, method,
                                                            arguments, nullptr, G_DBUS_CALL_FLAGS_NONE, -1,
                                                            nullptr, nullptr));
        };
        // Takes the path from the icon instead of a constant, since the choice of menu for this
        // panel is what is tested.
        auto const property = call("/StatusNotifierItem", "org.freedesktop.DBus.Properties", "Get",
                                   g_variant_new("(ss)", "org.kde.StatusNotifierItem", "Menu"));
        GVariant* path = nullptr;
        // "v" hands out a new reference, which `menu` takes over; `path` stays usable as long as
        // that lives.
        g_variant_get(property.get(), "(v)", &path);
        OwnedVariant const menu(path);
        constexpr int first_entry = 1;  // it isn't there yet if the icon has come too early
        call(g_variant_get_string(path, nullptr), "com.canonical.dbusmenu", "Event",
             g_variant_new("(isvu)", first_entry, "clicked", g_variant_new_int32(0), 0));
    }

    void on_ready() override {
        ASSERT_TRUE(shell_->tray().create({.size = {1, 1}, .rgba = "abcd"}).ok());
        // The wait leaves an icon that doesn't hold back for its menu time to register. The click
        // would then find no entry 1, and the run would end at its time limit.
        menu_timer_.emplace(Clock::now() + 100ms, [this] {
            shell_->post([this] {
                ASSERT_TRUE(
                    shell_->tray()
                        .set_menu({{.id = "usual", .text = "Entry"}}, {{.id = "gnome", .text = "Entry"}})
                        .ok());
            });
        });
    }
    void on_call(PageCall) override {}
    void on_menu_item(Text id, TrayIcon::Payload) override {
        picked_ = id.str();
        shell_->exit(0);
    }

    TestBus const bus_;
    std::unique_ptr<GtkShell> shell_;
    std::optional<Timer> menu_timer_;
    std::string picked_;
};

TEST_F(BusTrayTest, TheIconComesWithItsMenuAndGnomeGetsOneOfItsOwn) {
    EXPECT_EQ(click(false), "usual");
    EXPECT_EQ(click(true), "gnome");
}

}  // namespace
}  // namespace tolmo
