/*
 * Plays a panel against a BusMenu over two connections to one test bus, all in one thread. call()
 * sends a method and runs the main loop until the answer comes; signals that arrive meanwhile set
 * outdated_ or count in item_updates_. fetch() reads one level of the menu through call(), and
 * follow() keeps fetching what outdated_ names. The tests begin with start_with(), because
 * fetching the top is what makes this connection the menu's panel.
 */
#include "shell/gtk/bus_menu.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "shell/gtk/owned_variant.h"
#include "shell/gtk/test_bus.h"
#include "tests/support/temporary_environment.h"

namespace tolmo {
namespace {

using Item = TrayIcon::Item;
using testing::ElementsAre;
using testing::IsEmpty;

// The ids hold the group and the index but not the delay. So menu_of("A", 500, " 80ms") keeps the
// id "A 0" and changes its text from "0" to "0 80ms", while another group name replaces the ids of
// all nodes.
std::vector<Item> menu_of(char const* group, int nodes, char const* delay = "") {
    std::vector<Item> items;
    for (int i = 0; i < nodes; ++i)
        items.push_back({.kind = Item::Kind::Check,
                         .id = fmt::format("{} {}", group, i),
                         .text = fmt::format("{}{}", i, delay)});
    auto const submenu = [](char const* name, std::vector<Item> below) {
        return Item{.kind = Item::Kind::Submenu, .id = name, .text = name, .items = std::move(below)};
    };
    // The submenu has to stay second: start_with() takes its number from index 1.
    return {{.id = "exit", .text = "Exit"}, submenu("groups", {submenu(group, std::move(items))})};
}

constexpr int top = 0;

// The menu on a bus, and a panel that fetches each submenu by itself, as Plasma does.
class BusMenuTest : public testing::Test {
protected:
    BusMenuTest() {
        // With these flags a connection says hello to the bus, and gets the unique name that
        // call() sends to.
        for (auto** connection : {&program_, &panel_})
            *connection = g_dbus_connection_new_for_address_sync(
                bus_.address(),
                GDBusConnectionFlags(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                     G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION),
                nullptr, nullptr, nullptr);
        auto signalled = [](GDBusConnection*, char const*, char const*, char const*, char const* name,
                            GVariant* arguments, gpointer self) {
            guint revision = 0;
            int submenu = 0;
            if (name == std::string_view("LayoutUpdated")) {
                g_variant_get(arguments, "(ui)", &revision, &submenu);
                // Holds one submenu at a time: a second signal before follow() takes the first
                // replaces it.
                static_cast<BusMenuTest*>(self)->outdated_ = submenu;
            } else {
                ++static_cast<BusMenuTest*>(self)->item_updates_;
            }
        };
        g_dbus_connection_signal_subscribe(panel_, nullptr, "com.canonical.dbusmenu", nullptr, nullptr,
                                           nullptr, G_DBUS_SIGNAL_FLAGS_NONE, signalled, this, nullptr);
        menu_.export_on(program_);
    }
    ~BusMenuTest() override {
        // Runs before the members are destroyed, so both connections close while the bus and the
        // menu still exist.
        for (auto* connection : {program_, panel_}) {
            g_dbus_connection_close_sync(connection, nullptr, nullptr);
            g_object_unref(connection);
        }
    }

    // Nothing if the call is refused.
    std::unique_ptr<GVariant, void (*)(GVariant*)> call(char const* method, GVariant* arguments) {
        struct Answer {
            GVariant* value = nullptr;
            bool has_come = false;
        } answer;
        // The menu answers from this thread's main loop, so a synchronous call would block the
        // very loop that has to serve it. A refusal also sets `has_come`, with a null value, and
        // so ends the wait.
        auto answered = [](GObject* connection, GAsyncResult* result, gpointer data) {
            auto& answer = *static_cast<Answer*>(data);
            answer = {g_dbus_connection_call_finish(G_DBUS_CONNECTION(connection), result, nullptr), true};
        };
        g_dbus_connection_call(panel_, g_dbus_connection_get_unique_name(program_), BusMenu::path(false),
                               "com.canonical.dbusmenu", method, arguments, nullptr, G_DBUS_CALL_FLAGS_NONE,
                               -1, nullptr, answered, &answer);
        while (!answer.has_come) g_main_context_iteration(nullptr, true);
        return {answer.value, [](GVariant* value) {
                    if (value) g_variant_unref(value);
                }};
    }

    // The numbers of its children.
    std::vector<int> fetch(int submenu) {
        // Asks for one level below the submenu, with an empty list of names for all properties.
        // The answer is a revision and a layout; the third part of the layout holds the children,
        // each boxed in a variant of its own. A refused call gives no numbers, just as an empty
        // submenu does.
        auto const answer = call("GetLayout", g_variant_new("(iias)", submenu, 1, nullptr));
        if (!answer) return {};
        OwnedVariant const layout(g_variant_get_child_value(answer.get(), 1));
        OwnedVariant const children(g_variant_get_child_value(layout.get(), 2));
        std::vector<int> numbers;
        for (gsize i = 0; i < g_variant_n_children(children.get()); ++i) {
            OwnedVariant const boxed(g_variant_get_child_value(children.get(), i));
            OwnedVariant const child(g_variant_get_variant(boxed.get()));
            g_variant_get_child(child.get(), 0, "i", &numbers.emplace_back());
        }
        return numbers;
    }
    // As a panel that has just met the icon. Returns the number of the submenu.
    int start_with(std::vector<Item> menu) {
        menu_.replace(std::move(menu));
        auto const numbers = fetch(top);
        // Drops what the menu has asked for up to here, so that follow() reports only what a test
        // causes afterwards.
        outdated_.reset();
        return numbers.at(1);
    }
    void open(int submenu) { call("AboutToShow", g_variant_new("(i)", submenu)); }
    void send(int item, char const* event) {
        call("Event", g_variant_new("(isvu)", item, event, g_variant_new_int32(0), 0));
    }
    // Fetches what the menu asks for, as long as it does, and returns how many children each had.
    std::vector<std::size_t> follow() {
        std::vector<std::size_t> sizes;
        call("GetGroupProperties",
             g_variant_new("(aias)", nullptr, nullptr));  // signals come before the answer
        // The value is cleared before the fetch, not after it: the menu may ask for the next
        // submenu while fetch() runs the main loop, and that request must survive for the next
        // round.
        while (auto const submenu = std::exchange(outdated_, std::nullopt))
            sizes.push_back(fetch(*submenu).size());
        return sizes;
    }

    TestBus const bus_;
    GDBusConnection *program_ = nullptr, *panel_ = nullptr;
    int missing_ = 0;
    BusMenu menu_{false,
                  {.picked = [](Item const&) {}, .picked_missing = [this] { ++missing_; }, .opens = [] {}}};
    std::optional<int> outdated_;
    int item_updates_ = 0;
};

TEST_F(BusMenuTest, APanelFetchesSubmenusBeforeTheyAreShown) {
    auto const groups = start_with(menu_of("A", 500));
    EXPECT_THAT(follow(), IsEmpty()) << "the menu may never be opened";
    open(top);
    // First "groups" with its single child, then the group below it with 500 nodes.
    EXPECT_THAT(follow(), ElementsAre(1, 500));

    auto const group = fetch(groups).at(0);
    auto const node = fetch(group).at(0);
    open(group);
    // The ids stay the same, so the nodes keep their numbers and just their texts differ. As the
    // group is shown, the change is held back until "closed" is sent, and then comes as a fetch of
    // all 500 instead of signals for single items.
    menu_.replace(menu_of("A", 500, " 80ms"));
    EXPECT_THAT(follow(), IsEmpty()) << "the panel would stand still";
    send(group, "closed");
    EXPECT_THAT(follow(), ElementsAre(500));
    EXPECT_EQ(item_updates_, 0);

    send(node, "clicked");
    EXPECT_THAT(follow(), IsEmpty());
    EXPECT_EQ(item_updates_, 1) << "the panel has changed the mark by itself";

    // None of the ids of group A is left, so the number in `node` now belongs to nothing, and the
    // click below counts as missing instead of reaching a node of B.
    menu_.replace(menu_of("B", 400));
    EXPECT_THAT(follow(), ElementsAre(1, 400));
    send(node, "clicked");
    EXPECT_EQ(missing_, 1);

    // With the whole menu closed, a change asks for nothing until the top opens again.
    send(top, "closed");
    menu_.replace(menu_of("C", 300));
    EXPECT_THAT(follow(), IsEmpty());
    open(top);
    EXPECT_THAT(follow(), ElementsAre(1, 300));
}

TEST_F(BusMenuTest, ALongSubmenuThatOpensTooEarlyGetsTheRestOnceItIsClosed) {
    auto const groups = start_with(menu_of("A", 500));
    auto const group = fetch(groups).at(0);
    open(top);
    open(group);
    // Opening the top has asked for this group, but it opens before that fetch is made. It
    // therefore gets 20 of its 500 nodes, and the late fetch in follow() gets none.
    EXPECT_EQ(fetch(group).size(), 20);
    EXPECT_THAT(follow(), ElementsAre(0)) << "asked for before it opened, and refused now";
    send(group, "closed");
    EXPECT_THAT(follow(), ElementsAre(500));
}

TEST_F(BusMenuTest, OnPlasma6ALongSubmenuBeginsWithAHeading) {
    TemporaryEnvironment const plasma{{"KDE_SESSION_VERSION", "6"}};
    auto const groups = start_with(menu_of("A", 21));
    // The limit lies between the two sizes: 21 nodes come with two more children, while 20 come
    // alone.
    EXPECT_EQ(fetch(fetch(groups).at(0)).size(), 23);
    menu_.replace(menu_of("A", 20));
    EXPECT_EQ(fetch(fetch(groups).at(0)).size(), 20);
}

}  // namespace
}  // namespace tolmo
