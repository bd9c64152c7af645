// A profile's lists of nodes and rules that have got a new address, as with each new token.
//
//     moved_lists.prepare(*running, next, wait);    // while the core still runs with `running`
//
// The core gets a list through its own groups. Without it these are empty, so the core would ask directly, and a list whose site
// is blocked would never come. So the earlier list stands in until the new one is there.
#pragma once

#include "core/download.h"
#include "data/value.h"

namespace tolmo {

class ThreadPool;

struct MovedLists {
    Downloader const& downloader;
    ThreadPool& pool;

    // Downloads lists of nodes, too, through the earlier ones or directly. Takes 10 seconds at most; the core goes on with what
    // hasn't come by then.
    void prepare(Mapping const& running, Mapping const& next, Wait const& wait) const;
};

}  // namespace tolmo
