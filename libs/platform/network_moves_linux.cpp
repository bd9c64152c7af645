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

}  // namespace

OwnAddresses find_own_addresses() {
    auto device = outgoing_device(AF_INET);
    if (device.empty()) device = outgoing_device(AF_INET6);
    return {own_addresses(), device.empty() ? std::set<std::string>() : addresses_of_interface(device)};
}

bool NetworkMoves::has_moved(OwnAddresses const& now) {
    if (now.outgoing.empty()) return false;
    bool const has_moved = !std::ranges::includes(now.all, used_);
    if (has_moved) used_.clear();
    used_.insert(now.outgoing.begin(), now.outgoing.end());
    return has_moved;
}

NetworkMoveWatch::NetworkMoveWatch(std::function<void(Wait const&)> on_move)
    : thread_("network-moves", [on_move = std::move(on_move)](Wait const& wait) {
          auto changes = NetworkChanges::follow();
          NetworkMoves moves;
          do {
              if (moves.has_moved(find_own_addresses())) on_move(wait);
          } while (changes && changes->wait_for_next(wait) && sleep_for(settle_time, wait));
      }) {}

}  // namespace tolmo
