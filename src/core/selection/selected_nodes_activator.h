// Requests to put the nodes that a profile remembers back into the core. Only the newest one counts, and
// none does once the user has chosen nodes.
//
//     activator.submit({});       // another profile is the current one
//     activator.withdraw();       // the user has chosen a node
#pragma once

#include "brask-tolmo-task/latest_value.h"

namespace tolmo {

struct SelectedNodesRequest {
    // Releasing this wakes the thread that waits for the nodes to be restored.
    std::shared_ptr<void const> completion;
};

class SelectedNodesActivator {
public:
    void submit(SelectedNodesRequest request) { requests_.set(std::move(request)); }
    void withdraw() { requests_.set(std::nullopt); }

    // For SelectedNodesReplay; see LatestValue.
    auto take(Wait const& wait) { return requests_.take(wait); }

private:
    LatestValue<SelectedNodesRequest> requests_;
};

}  // namespace tolmo
