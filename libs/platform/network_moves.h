// Notices that the machine has moved to another network: connections have gone out from an address that it no longer has,
// and now leave from another one.
//
//     NetworkMoveWatch const watch([this](Wait const& wait) { … });     // called on a thread of its own
//
// A network that only comes beside the earlier one doesn't count, and neither does one that is back before there is another.
#pragma once

#include <functional>
#include <set>
#include <string>

#include "base/threads.h"

namespace tolmo {

struct OwnAddresses {
    std::set<std::string> all;
    std::set<std::string> outgoing;  // of the device that leads to the Internet. Empty without a network
};
OwnAddresses find_own_addresses();

class NetworkMoves {
public:
    // To be called with each change.
    bool has_moved(OwnAddresses const& now);

private:
    std::set<std::string> used_;  // from which connections may have gone out
};

class NetworkMoveWatch {
public:
    explicit NetworkMoveWatch(std::function<void(Wait const&)> on_move);

private:
    LoopThread thread_;
};

}  // namespace tolmo
