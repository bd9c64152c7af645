// Routing rules around those of the core's TUN device. The kernel goes through all rules by their priority, until one leads
// to a table that has a route. Only this file's code sets rules beside the core:
//
//     Priority     For                                             Leads to     Why
//     8997         the addresses that the core makes up for names  the device   the network can hand out routes to them
//     8997         what is sent from the device's own addresses    the device   it keeps its way; firewalls look at that
//     8998         names, while another VPN has the traffic        the network  what the core makes up is of no use then
//     8999         all but names, if the network has a route for   the network  the core's like rule can be missing: other
//                  it that isn't for a large part of all addresses              VPNs remove it, and IPv6 can be off
//     8999         multicast and broadcast (IPv4)                  the network  printers and players are found by them
//     9000 - 9010  the core's own: all but names where the network has a route, but for the default one; then the device
//     9011         UDP from this machine's other addresses         the device   the core leaves it outside; browsers send
//                                                                               it in calls
//
// "The device" is a table that has only routes to it, "the network" the main table. The core's priorities begin at
// "iproute2-rule-index". When TUN mode starts or ends, it removes all eleven, and gives up if another program changes them at
// the same time. So nothing else may touch these.
//
// A profile chooses the addresses that are made up, so those that local networks have stay where the core's rules lead
// them. A server here can answer over UDP only within the local network. Programs that mark packets, as other VPNs do,
// choose their way.
//
// Once the device has the traffic, the connections from before that lead past it are ended, so that programs connect anew.
//
//     TunRoutes const routes(core->pid(), [&] { return fake_addresses(config); }, log);   // as long as the core runs
//
// What a killed program leaves is removed at the next start, with the core's own leftovers (tun_leftovers.h).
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
