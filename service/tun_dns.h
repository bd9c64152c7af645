// Gives systemd-resolved the DNS server of a core's TUN device, and takes it back when the device has lost its
// addresses. The core tries both itself, but only root may: without this, names bypass the core.
//
//     TunDns const dns(core->pid());     // as long as the core runs
#pragma once

#include <map>
#include <string>
#include <vector>

#include "base/threads.h"

namespace tolmo::service {

class TunDns {
public:
    explicit TunDns(pid_t core);

private:
    // The addresses at which the core answers queries, by the device's number.
    using Servers = std::map<unsigned, std::vector<std::string>>;

    void follow(int changes, Wait const& wait);
    Servers find_servers() const;

    pid_t const core_;
    LoopThread thread_;
};

}  // namespace tolmo::service
