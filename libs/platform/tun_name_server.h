// Gives systemd-resolved the DNS server of a core's TUN device for all names, and takes it back when the device has lost
// its addresses. The core tries both itself, but only root may: without this, names bypass the core.
//
// NetworkManager gives the device with the default route all names ("~."), too, and systemd-resolved would then ask both
// servers and take the first answer. A network that names "com" as its domain even gets all names below that alone. So
// such domains are taken from other devices meanwhile. Without them they still serve names that no device claims: after
// a killed service, the network works as before.
//
// While another VPN has the traffic, the core isn't asked for names: what it makes up leads only to its own device.
//
//     TunNameServer const names(core->pid(), log);   // as long as the core runs
//
// Needs to run as root.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "base/threads.h"

namespace tolmo {

class NetworkChanges;

class TunNameServer {
public:
    // `report` gets what fails, on a thread of this object's.
    TunNameServer(pid_t core, std::function<void(std::string const&)> report);

private:
    // The addresses at which the core answers queries, by the device's number. None while it shouldn't.
    using Servers = std::map<unsigned, std::vector<std::string>>;

    void follow(NetworkChanges& changes, Wait const& wait);
    Servers find_servers() const;
    Result<> tell_resolver(Servers const& servers, Wait const& wait);
    Result<> take_claims(unsigned device, std::vector<std::string> names, Wait const& wait);
    Result<> give_back_claims(unsigned device, std::vector<std::string> names, Wait const& wait);

    pid_t const core_;
    std::function<void(std::string const&)> const report_;
    Servers told_;
    std::map<unsigned, std::vector<std::string>> taken_claims_;  // the domains, by the device that had them
    LoopThread thread_;
};

}  // namespace tolmo
