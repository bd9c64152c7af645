/*
 * A background task reads the core's groups, picks those whose present node may be untested, and
 * repeats the setting that each already has, fixed node or none. The mutex guards the stored reply
 * and the map of locks, and is released before anything is sent or waited for.
 */
#include "corelink/untested_nodes.h"

#include "brask-tolmo-logging/log.h"
#include "corelink/proxy.h"

namespace tolmo::corelink {

namespace {

bool may_use_untested_node(Proxy const& group) {
    return group.type == ProxyType::URLTest && group.now && group.all && !group.all->empty() &&
           (group.now == group.all->front() || group.now == group.fixed);
}

}  // namespace

// task_ is the last member and so is destroyed first, while what forget uses still exists.
UntestedNodes::UntestedNodes(Send send)
    : send_(std::move(send)), task_("untested-nodes", std::bind_front(&UntestedNodes::forget, this), [] {
          log_error(LogCategory::Core, "the look for untested nodes panicked");
      }) {}

// Replaces a reply that hasn't been used yet; an empty one makes forget ask for the groups.
void UntestedNodes::forget_soon(std::string groups) {
    std::unique_lock guard(mutex_);
    groups_ = std::move(groups);
    guard.unlock();
    task_.trigger();
}

void UntestedNodes::forget(Wait const& wait) {
    std::unique_lock guard(mutex_);
    auto answer = Result<std::string>(std::exchange(groups_, ""));
    guard.unlock();
    if (answer->empty()) answer = send_("get_groups", {}, wait);
    auto const groups = answer ? read_json<Groups>(*answer) : answer.failure();
    if (!groups) return;
    for (auto const& group : groups->proxies) {
        if (!may_use_untested_node(group) || has_answered(*group.now, wait)) continue;
        // Held from the second look at the group until the order is sent, so a choice made under
        // this lock can't fall between them.
        auto const order = lock_orders(group.name, wait);
        // The user may have chosen another node meanwhile, here or in a panel.
        Mapping arguments{{"groupName", group.name}};
        answer = send_("get_group_by_name", arguments, wait);
        auto const latest = answer ? read_json<Proxy>(*answer) : answer.failure();
        if (!order || !latest) return;
        auto const fixed = latest->fixed.value_or("");
        arguments.set("node", fixed);
        (void)send_(fixed.empty() ? "unfixed_proxy" : "select_node_for_group", arguments, wait).ok();
    }
}

bool UntestedNodes::has_answered(std::string_view node, Wait const& wait) const {
    auto const answer = send_("get_proxy_by_name", {{"proxyName", node}}, wait);
    auto const now = answer ? read_json<Proxy>(*answer) : answer.failure();
    // A node without any test can be reported as alive, so its history has to have an entry too.
    return now && now->alive && !now->history.empty();
}

Result<UntestedNodes::GroupOrder::Held> UntestedNodes::lock_orders(std::string_view group, Wait const& wait) {
    std::unique_lock guard(mutex_);
    // The reference outlives the guard: inserting into a std::map moves no entries, and none are
    // erased.
    auto& order = orders_[std::string(group)];
    guard.unlock();
    return order.lock(wait);
}

}  // namespace tolmo::corelink
