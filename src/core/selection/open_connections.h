// Ends open connections that have lost their way: a new one would leave by another node. The core itself lets them go on.
//
//     connections.end(OpenConnections::Lost);       // once the groups have their nodes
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
        Lost,
        // For a switch of the profile or mode. Equal names may now be other servers, so all end but those that a rule sends
        // out directly.
        AfterSwitch,
    };

    OpenConnections(Config const& config, corelink::Mihomo const& core, ThreadPool& pool)
        : config_(config), core_(core), pool_(pool), tasks_(pool) {}

    // In `chosen_group` the user has just chosen, so those through its earlier node are lost in any case.
    void end(Which which, std::string chosen_group = "");

private:
    void end_now(Which which, std::string_view chosen_group, Wait const& wait);

    Config const& config_;
    corelink::Mihomo const& core_;
    ThreadPool& pool_;
    Tasks tasks_;
};

// Whether the mode or one of the groups that led to the connection's node no longer leads there. An earlier node of a group
// that chooses by itself isn't lost, unless the connection goes out directly.
bool has_lost_its_way(corelink::Connection const& connection, corelink::Groups const& groups,
                      std::string_view mode, std::string_view chosen_group = "");

}  // namespace tolmo
