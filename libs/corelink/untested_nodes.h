// Ends the use of nodes that the core has found for its URLTest groups before it had tested them.
//
// To tell of such a group, the core finds out which node it would use now, and the group then keeps to that for 10 s. Before the
// first tests have ended, it is the group's fixed node or else its first, whether they answer or not.
#pragma once

#include <functional>
#include <map>

#include "base/locks.h"
#include "brask-tolmo-task/triggered_task.h"
#include "data/value.h"

namespace tolmo::corelink {

class UntestedNodes {
public:
    // Sends the request of an endpoint, as Mihomo::ask does.
    using Send = std::function<Result<std::string>(std::string_view command, Mapping const& arguments,
                                                   Wait const& wait)>;
    using GroupOrder = TaskLock<LockRank::GroupOrder>;

    explicit UntestedNodes(Send send);

    // To be called after each answer that tells of groups. Never waits. `groups` is the answer to "get_groups", if it was that.
    void forget_soon(std::string groups = "");
    // To be held while a group is told which node to use, so that it isn't told an earlier one afterwards.
    Result<GroupOrder::Held> lock_orders(std::string_view group, Wait const& wait);

private:
    void forget(Wait const& wait);
    bool has_answered(std::string_view node, Wait const& wait) const;

    Send const send_;
    std::mutex mutex_;
    std::string groups_;
    std::map<std::string, GroupOrder, std::less<>> orders_;  // by the groups' names
    TriggeredTask task_;
};

}  // namespace tolmo::corelink
