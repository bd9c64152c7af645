#include "core/selection/open_connections.h"

#include <algorithm>
#include <array>

#include "base/parallel.h"
#include "brask-tolmo-config-render/rule.h"
#include "brask-tolmo-logging/log.h"
#include "config/config.h"
#include "core/selection/group_nodes.h"
#include "corelink/mihomo.h"
#include "platform/address.h"

namespace tolmo {

namespace {

using corelink::Connection;
using corelink::Groups;
using corelink::Proxy;
using corelink::ProxyType;

// The core gives up on a connection that isn't there by then.
constexpr auto longest_dial = std::chrono::seconds(5);

bool leads_to(Proxy const& group, Text const& member, std::string_view chosen_group) {
    if (group.now == member) return true;
    if (group.name == chosen_group) return false;
    if (group.type == ProxyType::LoadBalance) return has_member(group, member);
    // A group whose fixed node is dead chooses by itself, too.
    bool const chooses_itself = group.type != ProxyType::Selector && group.now != choice_in(group);
    return chooses_itself && member != "DIRECT" && has_member(group, member);
}

bool is_tun_udp(Connection const& connection) {
    return connection.metadata.type == corelink::InboundType::Tun &&
           connection.metadata.network == corelink::NetworkType::udp;
}

// The core's own downloads go on: it may be loading rules, and would go without for long. Not so its requests for names, since
// one connection to a server carries them for as long as any are made.
bool is_of_download(Connection const& connection) {
    return connection.metadata.type == corelink::InboundType::Inner && !connection.metadata.process.empty();
}

bool is_of_other_mode(Connection const& connection, std::string_view mode, Text const& rest) {
    auto const& first = connection.chains.back();
    if (!connection.metadata.special_proxy.empty()) return false;  // a listener's or name server's own
    bool const is_inner = connection.metadata.type == corelink::InboundType::Inner;
    if (is_inner && connection.rule.empty() && first != "GLOBAL")
        return false;  // to a node that is dialled through others, in each mode
    if (mode == "global") return first != "GLOBAL";
    if (mode == "direct") return first != "DIRECT";
    // UDP can have no rule in this mode, too: if the node of the last one carries none.
    bool const was_direct = first == "DIRECT" && first != rest && !is_local(connection) &&
                            connection.metadata.network == corelink::NetworkType::tcp &&
                            connection.metadata.special_rules.empty();
    return connection.rule.empty() && (first == "GLOBAL" || was_direct);
}

}  // namespace

bool is_misrouted(Connection const& connection, Groups const& groups, std::string_view mode, Text const& rest,
                  std::string_view chosen_group) {
    if (is_of_other_mode(connection, mode, rest)) return true;
    auto const& chain = connection.chains;  // from the node to the outermost group
    bool const has_own_rules = !connection.metadata.special_rules.empty();  // those of its listener
    if (connection.rule == "Match" && !has_own_rules && chain.back() != rest && !is_local(connection))
        return true;
    for (std::size_t i = 1; i < chain.size(); ++i)
        if (auto const* group = find_group(groups, chain[i]);
            !group || !leads_to(*group, chain[i - 1], chosen_group))
            return true;
    return false;
}

bool is_local(Connection const& connection) {
    auto const& [host, remote, destination] = std::tie(
        connection.metadata.host, connection.metadata.remote_destination, connection.metadata.destination_ip);
    bool const is_site = host.view().contains('.') && !IpAddress::parse(host) && !has_local_ending(host);
    auto address = IpAddress::parse(remote);
    if (!address) address = IpAddress::parse(destination);  // of UDP
    return connection.chains.front() == "DIRECT" && !is_site && address && is_local_address(*address);
}

void OpenConnections::end(Which which, std::string chosen_group) {
    if (!value_of<&ITolmo::auto_close_connection>(*config_.settings.data())) return;
    tasks_.run([this, which, chosen_group = std::move(chosen_group)](Wait const& wait) {
        end_now(which, chosen_group, wait);
        // One that was being made meanwhile shows only now.
        if (sleep_for(longest_dial, wait)) end_now(Misrouted, "", wait);
    });
}

void OpenConnections::end_now(Which which, std::string_view chosen_group, Wait const& wait) {
    auto const open = core_.get_connections(wait);
    auto const groups = open && open->connections ? core_.get_groups(wait) : Groups();
    if (!open || !groups)
        return log_warn(LogCategory::Core, "Failed to read connections after switching proxy: {}",
                        (open ? groups.failure() : open.failure()).message());
    auto const mode = config_.core_config.data()->get_mode().value_or("rule");
    auto const rules = config_.runtime.latest()->config.value_or(Mapping())["rules"];
    auto const rest = target_of_match(rules).value_or("DIRECT");
    std::vector<Text> ids;
    for (auto const& one : open->connections.value_or(std::vector<Connection>())) {
        if (is_of_download(one) || one.chains.empty()) continue;
        if ((which == AllButLocal && !is_local(one)) || (which == TunUdp && is_tun_udp(one)) ||
            is_misrouted(one, *groups, mode, rest, chosen_group))
            ids.push_back(one.id);
    }
    for_each_in_parallel(pool_, ids, [&](Text const& id) {
        if (wait.ended()) return;
        if (auto closed = core_.close_connection(id, wait); !closed)
            log_warn(LogCategory::Core, "Failed to close connection {} after switching proxy: {}", id,
                     closed.failure().message());
    });
}

}  // namespace tolmo
