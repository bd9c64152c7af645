// Notices that the machine has moved to a network with other name servers:
//
//     NameServerWatch const watch([this](Wait const& wait) { … });     // called on a thread of its own
//
// Servers that only join the earlier ones, or leave some of them, don't count.
#pragma once

#include <filesystem>
#include <functional>

#include "base/threads.h"

namespace tolmo {

// Whether all programs ask a resolver on this machine, such as systemd-resolved, which asks the network's servers.
bool has_local_resolver(std::filesystem::path const& file = "/etc/resolv.conf");

class NameServerWatch {
public:
    explicit NameServerWatch(std::function<void(Wait const&)> on_move,
                             std::filesystem::path file = "/etc/resolv.conf");

private:
    void follow(Wait const& wait) const;

    std::function<void(Wait const&)> const on_move_;
    std::filesystem::path const file_;
    LoopThread thread_;
};

}  // namespace tolmo
