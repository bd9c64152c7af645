// Leads into the core's TUN device what the core's own routing rules leave outside:
//
// - The addresses that its DNS server makes up for names. Its rules ask the main table first, so a device that can hand out
//   routes in the local network, by DHCP for example, could take them all. But a profile chooses these addresses, so those
//   that local networks have stay where the core's rules lead them.
// - UDP that is sent from one of this machine's addresses, as browsers do it in calls. A server here can therefore answer
//   over UDP only within the local network. Who marks packets, as other VPNs do, chooses their way.
//
// Once the device has the traffic, the connections from before that lead past it are ended, so that programs connect anew.
//
//     TunRoutes const routes(core->pid(), [&] { return fake_addresses(config); }, log);   // as long as the core runs
//
// The rules lead to the core's own table, whose routes go with the device. So they do nothing without it, and what a
// killed program leaves is removed at the next start, with the core's own leftovers (tun_leftovers.h).
//
// Needs to run as root.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "base/threads.h"
#include "platform/address.h"

namespace tolmo {

class NetworkChanges;

class TunRoutes {
public:
    // Both functions are called on a thread of this object's; `report` gets what fails.
    TunRoutes(pid_t core, std::function<std::vector<IpPrefix>()> fake_addresses,
              std::function<void(std::string const&)> report);

private:
    void follow(NetworkChanges& changes, Wait const& wait);
    void look();
    bool is_cores(std::string const& device);
    void set_rules(std::vector<std::string> wanted);
    void report_if_failed(Result<> const& done);

    pid_t const core_;
    std::function<std::vector<IpPrefix>()> const fake_addresses_;
    std::function<void(std::string const&)> const report_;
    // Also those of earlier configurations: after a reload, a name that was asked for before keeps its address.
    std::map<std::string, IpPrefix> made_up_;
    std::vector<std::string> rules_;   // as they were set
    unsigned known_device_ = 0;        // by its number
    std::map<int, unsigned> devices_;  // the one that has the traffic, by the version of IP
    std::string reported_;             // the latest, which would come again at each look
    LoopThread thread_;
};

}  // namespace tolmo
