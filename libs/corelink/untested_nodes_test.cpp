/*
 * A function plays the core: it answers the questions about groups and nodes and records every
 * other command as an order. A second thread plays a user who chooses a node at the worst moment,
 * between the second look at a group and the order for it.
 */
#include "corelink/untested_nodes.h"

#include <thread>

#include <gmock/gmock.h>

#include "data/json.h"

namespace tolmo::corelink {
namespace {

TEST(UntestedNodes, AreForgottenWithoutUndoingAChoice) {
    // The first two need an order. "first is best" uses a node with a test result, "tested" one
    // that is neither first nor fixed, and "selector" has another type.
    constexpr std::string_view groups = R"({"proxies":[
        {"name":"early","type":"URLTest","all":["dead","b"],"now":"dead","fixed":""},
        {"name":"fixed","type":"URLTest","all":["b","dead"],"now":"dead","fixed":"dead"},
        {"name":"first is best","type":"URLTest","all":["good","b"],"now":"good","fixed":""},
        {"name":"tested","type":"URLTest","all":["dead","b"],"now":"b","fixed":""},
        {"name":"selector","type":"Selector","all":["dead","b"],"now":"dead"}]})";
    std::mutex mutex;
    std::condition_variable_any changed;
    std::vector<std::string> orders;
    auto const add = [&](std::string order) {
        std::lock_guard guard(mutex);
        orders.push_back(std::move(order));
        changed.notify_all();
    };

    // The function needs the object that it is passed to, so the pointer is set afterwards, before
    // forget_soon starts the task.
    UntestedNodes* nodes = nullptr;
    std::optional<std::jthread> user;
    UntestedNodes tested([&](std::string_view command, Mapping const& arguments,
                             Wait const&) -> Result<std::string> {
        auto const group = arguments["groupName"];
        if (command == "get_groups") return std::string(groups);
        // "dead" is alive without a history, as a node is before its first test.
        if (command == "get_proxy_by_name")
            return std::string(arguments["proxyName"] == "good" ? R"({"alive":true,"history":[{"delay":9}]})"
                                                                : R"({"alive":true,"history":[]})");
        if (command == "get_group_by_name") {
            if (group == "early")
                user.emplace([&] {
                    // The task holds this lock by now, so the choice has to wait for the order to
                    // "early".
                    auto const order = nodes->lock_orders("early", Wait());
                    add("the user's choice");
                });
            sleep_for(std::chrono::milliseconds(50), Wait());  // the choice would come now
            return std::string(group == "fixed" ? R"({"fixed":"dead"})" : R"({"fixed":""})");
        }
        add(fmt::format("{} {}", command, write_json(arguments)));
        return "";
    });
    nodes = &tested;
    tested.forget_soon();

    std::unique_lock lock(mutex);
    // Two orders and the user's choice.
    wait_until(changed, lock, Wait(std::chrono::seconds(10)), [&] { return orders.size() == 3; });
    lock.unlock();
    // Joins the thread, which is done with the list then.
    user.reset();
    auto const choice = std::ranges::find(orders, "the user's choice");
    ASSERT_NE(choice, orders.end());
    EXPECT_NE(choice, orders.begin()) << "it would be undone";
    // The choice may come before or after the order to "fixed", so it is taken out before the rest
    // is compared.
    orders.erase(choice);
    EXPECT_THAT(orders, testing::ElementsAre(R"(unfixed_proxy {"groupName":"early","node":""})",
                                             R"(select_node_for_group {"groupName":"fixed","node":"dead"})"));
}

}  // namespace
}  // namespace tolmo::corelink
