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

    // Takes 3 seconds if the earlier nodes are dead, as those of a plan that was renewed. Through these the new list couldn't
    // come, so they don't stand in.
    void let_earlier_stand_in(Mapping const& running, Mapping const& next, Wait const& wait) const;

private:
    bool has_live_node(std::vector<Text> const& providers, Wait const& wait) const;
};

}  // namespace tolmo
