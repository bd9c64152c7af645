#include "core/manager/network_follower.h"

#include <algorithm>
#include <set>

#include "base/parallel.h"
#include "brask-tolmo-logging/log.h"
#include "config/config.h"
#include "core/manager/changes.h"
#include "core/manager/core_manager.h"
#include "core/selection/open_connections.h"
#include "corelink/mihomo.h"
#include "data/core_boolean.h"
#include "data/json.h"
#include "platform/network.h"

namespace tolmo {

using namespace std::chrono_literals;

namespace {

using corelink::Proxy;

// Whether one of the group's nodes has answered its last test.
bool has_answering_node(Proxy const& group, corelink::Proxies const& nodes) {
    return std::ranges::any_of(*group.all, [&](Text const& member) {
        auto const* node = nodes.proxies.find(member);
        auto const* tested = node ? node->extra.find(group.test_url.value_or("")) : nullptr;
        return tested && tested->alive;
    });
}

// The lists from which groups choose by themselves and have no node that answers. The core tests the nodes of a list together.
// Each group that names nodes itself counts as a list, too.
std::vector<Text> dead_lists(corelink::Proxies const& nodes) {
    std::set<Text> lists;
    for (auto const& [_, group] : nodes.proxies) {
        if (!group.all || group.type == corelink::ProxyType::Selector || has_answering_node(group, nodes))
            continue;
        for (auto const& member : *group.all) {
            auto const* node = nodes.proxies.find(member);
            lists.insert(node && !node->provider_name.empty() ? node->provider_name : group.name);
        }
    }
    return {lists.begin(), lists.end()};
}

}  // namespace

NetworkFollower::NetworkFollower(Needs needs)
    : needs_(needs),
      name_servers_(std::bind_front(&NetworkFollower::follow_name_servers, this)),
      tests_("node-tests", std::bind_front(&NetworkFollower::test_dead_lists, this),
             [] { log_error(LogCategory::Core, "testing the nodes panicked"); }),
      moves_(std::bind_front(&NetworkFollower::follow_move, this)) {}

void NetworkFollower::follow_move(NetworkMove move, Wait const& wait) {
    if (move == NetworkMove::ToOtherAddress) return;
    tests_.trigger();
    if (move != NetworkMove::ToOtherNetwork) return;
    // What began before the network has settled would be dead again.
    if (auto changes = NetworkChanges::follow()) changes->wait_until_settled(Wait(wait, 10s));
    needs_.connections.end(OpenConnections::TunUdp);
}

// Name servers can come later than the network, and an IPv6 address can't be used at first, so this goes on for some seconds.
void NetworkFollower::test_dead_lists(Wait const& wait) const {
    for (Wait const limit(wait, 10s); sleep_for(500ms, limit);) {
        if (!needs_.core.has_loaded(wait).value_or(false)) continue;
        auto const nodes = needs_.core.get_proxies(wait);
        if (!nodes) continue;
        auto lists = dead_lists(*nodes);
        if (lists.empty()) return;
        for_each_in_parallel(needs_.pool, lists, [&](Text const& list) {
            // The core goes on with its tests when nobody waits for them.
            (void)needs_.core
                .ask(corelink::endpoint("healthcheck_proxy_provider"), {{"providerName", list}},
                     Wait(wait, 200ms))
                .ok();
        });
    }
}

// The core reads the system's name servers only at its start and every five minutes. Until then it would find no host in
// the new network, the nodes' servers included. With DNS settings it also reads them with its configuration. That ends no
// connection and leaves the TUN device, without which all traffic would go out directly.
CoreUpdate NetworkFollower::update_for_name_servers() const {
    auto const runtime = needs_.config.runtime.data();
    if (!needs_.manager.core_is_ready() || needs_.exiting || !runtime->config) return CoreUpdate::None;
    auto const dns = (*runtime->config)["dns"].untagged();
    if (!core_boolean(dns["enable"]).value_or(false)) return CoreUpdate::Restart;
    return write_json(dns).contains(R"("system)") ? CoreUpdate::Reload : CoreUpdate::None;
}

void NetworkFollower::follow_name_servers(Wait const& wait) {
    if (update_for_name_servers() == CoreUpdate::None) return;
    auto change = needs_.config.begin_change(wait);
    auto const update = update_for_name_servers();
    if (!change || update == CoreUpdate::None) return;
    auto const read = needs_.changes.make(change.take(), wait, [&](Change&) {
        return needs_.manager.apply_config_to_core(wait, {update, "the network has other name servers"});
    });
    if (!read) log_failure(LogCategory::Core, read.failure());
}

}  // namespace tolmo
