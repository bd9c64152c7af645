// Downloads a profile's lists of nodes and rules that have got a new address, as with each new token.
//
//     moved_lists.download(*running, next, wait);    // while the core still runs with `running`
//
// The core gets a list through its own groups, and without the list these are empty. So it would ask directly, and one whose site
// is blocked would never come. Through the list's earlier nodes it does, or directly if these are dead.
#pragma once

#include "core/download.h"
#include "data/value.h"

namespace tolmo {

class ThreadPool;

struct MovedLists {
    Downloader const& downloader;
    ThreadPool& pool;

    // Takes 10 seconds at most. What hasn't come by then is left to the core.
    void download(Mapping const& running, Mapping const& next, Wait const& wait) const;
};

}  // namespace tolmo
