// Notices that the machine has moved to another network: connections have gone out from an address that it no longer has,
// and now leave from another one. Also that there is a network again.
//
//     NetworkMoveWatch const watch([this](NetworkMove move, Wait const& wait) { … });     // called on a thread of its own
//
// A network that only comes beside the earlier one doesn't count.
#pragma once

#include <functional>
#include <map>
#include <set>
#include <string>

#include "base/threads.h"

namespace tolmo {

struct OwnAddresses {
    std::set<std::string> all;
    std::string device;              // the one that leads to the Internet
    std::set<std::string> outgoing;  // of that device. Empty without a network
};
OwnAddresses find_own_addresses();

// If several have happened at once, the last one counts.
enum class NetworkMove : std::uint8_t {
    None,
    // An IPv6 address has expired, as privacy addresses do each day, and its device has another one of the same network.
    ToOtherAddress,
    BackToNetwork,  // with the same addresses, or in the first network since the program's start
    ToOtherNetwork,
};

class NetworkMoves {
public:
    // To be called with each change.
    NetworkMove follow(OwnAddresses const& now);

private:
    bool is_away_ = false;
    std::map<std::string, std::string> used_;  // from which connections may have gone out, with their devices
};

class NetworkMoveWatch {
public:
    explicit NetworkMoveWatch(std::function<void(NetworkMove, Wait const&)> on_move);

private:
    LoopThread thread_;
};

}  // namespace tolmo
