// Requests to put the nodes that a profile remembers back into the core. Only the newest one counts, and
// none does once somebody has chosen nodes himself.
#pragma once

#include "brask-tolmo-task/latest_value.h"

namespace tolmo {

struct SelectedNodesRequest {
    // Kept on behalf of whoever waits until the nodes are in place: he goes on when this is let go.
    std::shared_ptr<void const> waiter;
};

class SelectedNodesActivator {
public:
    void submit(SelectedNodesRequest request) { requests_.set(std::move(request)); }
    void withdraw() { requests_.set(std::nullopt); }

    // For the one who carries them out; see LatestValue.
    auto take(Wait const& wait) { return requests_.take(wait); }

private:
    LatestValue<SelectedNodesRequest> requests_;
};

}  // namespace tolmo
