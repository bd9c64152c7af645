// Ends misrouted connections: a new one would leave by another node. The core itself lets them go on.
//
//     connections.end(OpenConnections::Misrouted);       // once the groups have their nodes
//
// Never waits. If the user wants connections left alone, nothing is ended.
#pragma once

#include "base/threads.h"
#include "corelink/connection.h"
#include "corelink/proxy.h"

namespace tolmo {

class Config;
namespace corelink {
class Mihomo;
}

class OpenConnections {
public:
    enum Which : std::uint8_t {
        Misrouted,
        // For another profile, mode or chain. Equal names may now be other servers, or reached in another way, and other
        // rules hold.
        AllButLocal,
        // For another network: the core binds these to a device, and doesn't notice that they are dead.
        TunUdp,
    };

    OpenConnections(Config const& config, corelink::Mihomo const& core, ThreadPool& pool)
        : config_(config), core_(core), pool_(pool), tasks_(pool) {}

    // In `chosen_group` the user has just chosen, so those through its earlier node end in any case.
    void end(Which which, std::string chosen_group = "");

private:
    void end_now(Which which, std::string_view chosen_group, Wait const& wait);

    Config const& config_;
    corelink::Mihomo const& core_;
    ThreadPool& pool_;
    Tasks tasks_;
};

// Whether the mode, the last rule or one of the groups that led to the connection's node no longer leads there. An earlier
// node of a group that chooses by itself still counts, unless the connection goes out directly. `rest` is where the last rule
// leads ("MATCH").
bool is_misrouted(corelink::Connection const& connection, corelink::Groups const& groups,
                  std::string_view mode, Text const& rest, std::string_view chosen_group = "");

// Whether it goes directly to a printer, a shared folder or the like, as it would with any profile. A site's name can lead
// to a local address too, but other profiles may have a node for it.
bool is_local(corelink::Connection const& connection);

}  // namespace tolmo
