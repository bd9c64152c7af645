#include "shell/gtk/bus_tray.h"

#include <gmock/gmock.h>

#include "base/threads.h"
#include "shell/gtk/gtk_shell.h"
#include "shell/gtk/owned_variant.h"

namespace tolmo {
namespace {

using namespace std::chrono_literals;

// A desktop whose panel reads the menu as soon as the icon registers, and clicks on one of the entries.
class BusTrayTest : public testing::Test, ShellEvents {
protected:
    // Both of the bus's functions forget the display.
    BusTrayTest() {
        g_test_dbus_up(bus_);
        setenv("DISPLAY", display_.c_str(), 1);
    }
    ~BusTrayTest() override {
        g_test_dbus_down(bus_);
        g_object_unref(bus_);
        setenv("DISPLAY", display_.c_str(), 1);
    }

    // Returns what is told of the click. `panel_of_gnome`: the shell itself is the panel.
    std::string click(std::string_view label, bool panel_of_gnome) {
        label_ = label;
        SessionBus panel, other;
        (panel_of_gnome ? panel : other).post([](GDBusConnection* connection) {
            own_name(connection, "org.gnome.Shell");
        });
        panel.post([&](GDBusConnection* connection) { show_panel(connection); });
        shell_ = GtkShell::open({.name = "test", .tray_id = "test"}).take();
        Timer limit(Clock::now() + 30s, [this] { shell_->exit(1); });
        EXPECT_EQ(shell_->run(*this), 0) << "no entry was picked. The menu: " << menu_;
        shell_.reset();
        return picked_;
    }

    std::string menu_;

private:
    static void own_name(GDBusConnection* connection, char const* name) {
        OwnedVariant const owned(
            g_dbus_connection_call_sync(connection, "org.freedesktop.DBus", "/org/freedesktop/DBus",
                                        "org.freedesktop.DBus", "RequestName", g_variant_new("(su)", name, 0),
                                        nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr));
        ASSERT_TRUE(owned);
    }

    void show_panel(GDBusConnection* connection) {
        constexpr char watcher[] = R"(<node><interface name="org.kde.StatusNotifierWatcher">
            <method name="RegisterStatusNotifierItem"><arg name="service" type="s"/></method></interface></node>)";
        auto registered = [](GDBusConnection* connection, char const* icon, char const*, char const*,
                             char const*, GVariant*, GDBusMethodInvocation* invocation, gpointer self) {
            g_dbus_method_invocation_return_value(invocation, nullptr);
            static_cast<BusTrayTest*>(self)->read_menu(connection, icon);
        };
        export_object(connection, "/StatusNotifierWatcher", watcher, {.method_call = registered}, this);
        own_name(connection, "org.kde.StatusNotifierWatcher");
    }

    void read_menu(GDBusConnection* connection, char const* icon) {
        auto call = [&](char const* method, GVariant* arguments) {
            return OwnedVariant(g_dbus_connection_call_sync(
                connection, icon, BusMenu::path, "com.canonical.dbusmenu", method, arguments, nullptr,
                G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr));
        };
        char const* const names[] = {"label", nullptr};
        auto const layout = call("GetLayout", g_variant_new("(ii^as)", 0, -1, names));
        std::unique_ptr<char, decltype(&g_free)> const text(g_variant_print(layout.get(), false), g_free);
        menu_ = text.get();
        // "(3, {'label': <'Node'>}, …"
        auto const entry = menu_.rfind('(', menu_.find("'" + label_ + "'"));
        auto const number = std::atoi(menu_.c_str() + entry + 1);
        call("Event", g_variant_new("(isvu)", number, "clicked", g_variant_new_int32(0), 0));
    }

    void on_ready() override {
        ASSERT_TRUE(shell_->tray().create({.size = {1, 1}, .rgba = "abcd"}).ok());
        menu_timer_.emplace(Clock::now() + 100ms, [this] {
            shell_->post([this] {
                TrayIcon::Item group{
                    .kind = TrayIcon::Item::Kind::Submenu, .is_long = true, .id = "group", .text = "Group"};
                group.items = {{.id = "node", .text = "Node"}};
                ASSERT_TRUE(shell_->tray().set_menu({std::move(group)}).ok());
            });
        });
    }
    void on_call(PageCall) override {}
    void on_menu_item(Text id, TrayIcon::Payload) override {
        picked_ = id.str();
        shell_->exit(0);
    }

    std::string const display_ = getenv("DISPLAY");
    GTestDBus* const bus_ = g_test_dbus_new(G_TEST_DBUS_NONE);
    std::unique_ptr<GtkShell> shell_;
    std::optional<Timer> menu_timer_;
    std::string label_, picked_;
};

TEST_F(BusTrayTest, OnlyGnomeGetsAnEntryInPlaceOfALongSubmenu) {
    EXPECT_EQ(click("Node", false), "node");
    EXPECT_EQ(click("Group", true), "group");
    EXPECT_THAT(menu_, testing::Not(testing::HasSubstr("Node")));
}

}  // namespace
}  // namespace tolmo
