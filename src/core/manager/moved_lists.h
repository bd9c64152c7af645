// A profile's lists of nodes and rules that have got a new address, as with each new token.
//
//     moved_lists.let_earlier_stand_in(*running, next, wait);    // while the core still runs with `running`
//
// The core gets a list through its own groups. Without it these are empty, so the core would ask directly, and a list whose
// site is blocked would never come. So the earlier list stands in until the new one is there.
#pragma once

#include "corelink/mihomo.h"

namespace tolmo {

class ThreadPool;

struct MovedLists {
    corelink::Mihomo& core;
    ThreadPool& pool;

    // Returns the "proxy-providers" without a node that answers, as in a plan that was renewed: the core must ask for these
    // directly. They take 3 seconds.
    std::vector<Text> let_earlier_stand_in(Mapping const& running, Mapping const& next,
                                           Wait const& wait) const;

private:
    bool has_live_node(std::string_view provider, Wait const& wait) const;
};

}  // namespace tolmo
