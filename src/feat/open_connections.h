// Closes open connections of the core that a choice of the user has made outdated. The core itself leaves them alone.
//
//     auto const outdated = connections.find(wait, [](corelink::Connection const& one) { return … });
//     connections.close(outdated);
#pragma once

#include <functional>

#include "base/threads.h"
#include "corelink/mihomo.h"

namespace tolmo {

class OpenConnections {
public:
    OpenConnections(corelink::Mihomo const& core, ThreadPool& pool) : core_(core), tasks_(pool) {}

    // The ids of those for which `is_outdated` is true. If the core can't tell, that is logged, and there are none.
    std::vector<Text> find(Wait const& wait,
                           std::function<bool(corelink::Connection const&)> const& is_outdated) const;
    // In the background. A failure is logged.
    void close(std::vector<Text> const& ids);

private:
    corelink::Mihomo const& core_;
    Tasks tasks_;
};

}  // namespace tolmo
