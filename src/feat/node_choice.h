// The user chooses a node for a group, in the page or in the tray: the group uses it, and what depends on that follows.
//
//     TRY(node_choice.choose(wait, "Auto", "Tokyo", /*unfix=*/false));
#pragma once

#include "config/config.h"
#include "core/notify/page_events.h"
#include "core/selection/chosen_nodes.h"
#include "corelink/mihomo.h"
#include "data/name_map.h"

namespace tolmo {

class OpenConnections;
class Tray;

class NodeChoice {
public:
    struct Needs {
        Config& config;
        corelink::Mihomo const& core;
        ChosenNodes& chosen_nodes;
        PageEvents& events;
        Tray& tray;
        OpenConnections& connections;
    };
    explicit NodeChoice(Needs needs) : needs_(needs) {}

    // Makes the running core use the node, and remembers it for the current profile. With `unfix`, whatever
    // the node, the group chooses by itself again. Fails only if the core refuses or drops the node, or would end over
    // it; what else goes wrong is logged.
    Result<> choose(Wait const& wait, std::string const& group, std::string const& node, bool unfix);

private:
    bool may_close_circle() const;
    Result<NameMap<corelink::Proxy>> get_ways(Wait const& wait) const;
    void point_parent_selector(std::string const& group, Wait const& wait) const;

    Needs const needs_;
};

}  // namespace tolmo
