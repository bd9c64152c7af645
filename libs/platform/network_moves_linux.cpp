#include <algorithm>

#include <linux/rtnetlink.h>
#include <net/if.h>

#include "platform/netlink.h"
#include "platform/network.h"
#include "platform/network_moves.h"

namespace tolmo {

using namespace std::chrono_literals;

namespace {

// Devices, addresses and routes change one after another.
constexpr Duration settle_time = 200ms;

// The device of the network's default route. A TUN device of the core has routes in a table of its own.
std::string outgoing_device(std::uint8_t family) {
    rtmsg const any{.rtm_family = family};
    std::uint32_t lowest = UINT32_MAX, device = 0;
    auto const routes =
        Netlink(NETLINK_ROUTE).ask(netlink_message(RTM_GETROUTE, NLM_F_DUMP, bytes_of(any))).value_or({});
    for (auto const& reply : routes) {
        auto const route = header_of<rtmsg>(reply);
        auto const number = [&](std::uint16_t type) {
            return number_in(reply, sizeof route, type).value_or(0);
        };
        bool const is_default = route.rtm_family == family && route.rtm_dst_len == 0 &&
                                route.rtm_table == RT_TABLE_MAIN && route.rtm_type == RTN_UNICAST;
        if (!is_default || number(RTA_OIF) == 0 || (device != 0 && number(RTA_PRIORITY) >= lowest)) continue;
        lowest = number(RTA_PRIORITY);
        device = number(RTA_OIF);
    }
    std::array<char, IF_NAMESIZE> name{};
    if_indextoname(device, name.data());
    return name.data();
}

// All devices of an IPv6 network have the first 64 bits in common.
bool are_of_one_ipv6_network(std::string const& one, std::string const& other) {
    auto const network = IpPrefix::parse(one + "/64"), address = IpPrefix::parse(other + "/128");
    return network && address && network->holds(*address);
}

}  // namespace

OwnAddresses find_own_addresses() {
    auto device = outgoing_device(AF_INET);
    if (device.empty()) device = outgoing_device(AF_INET6);
    auto outgoing = device.empty() ? std::set<std::string>() : addresses_of_interface(device);
    return {own_addresses(), std::move(device), std::move(outgoing)};
}

NetworkMove NetworkMoves::follow(OwnAddresses const& now) {
    bool const was_away = std::exchange(is_away_, now.outgoing.empty());
    if (is_away_) return NetworkMove::None;
    auto move = was_away ? NetworkMove::BackToNetwork : NetworkMove::None;
    std::erase_if(used_, [&](auto const& used) {
        if (now.all.contains(used.first)) return false;
        bool const has_other =
            used.second == now.device &&
            std::ranges::any_of(now.outgoing, std::bind_front(are_of_one_ipv6_network, used.first));
        move = std::max(move, has_other ? NetworkMove::ToOtherAddress : NetworkMove::ToOtherNetwork);
        return true;
    });
    if (move == NetworkMove::ToOtherNetwork) used_.clear();
    for (auto const& address : now.outgoing) used_[address] = now.device;
    return move;
}

NetworkMoveWatch::NetworkMoveWatch(std::function<void(NetworkMove, Wait const&)> on_move)
    : thread_("network-moves", [on_move = std::move(on_move)](Wait const& wait) {
          auto changes = NetworkChanges::follow();
          NetworkMoves moves;
          do {
              auto const move = moves.follow(find_own_addresses());
              if (move != NetworkMove::None) on_move(move, wait);
          } while (changes && changes->wait_for_next(wait) && sleep_for(settle_time, wait));
      }) {}

}  // namespace tolmo
