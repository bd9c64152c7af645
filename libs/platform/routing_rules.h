// The kernel's routing rules, which say what traffic looks for its route in which table.
#pragma once

#include <set>

#include "platform/address.h"
#include "platform/netlink.h"

namespace tolmo {

struct RoutingRule {
    std::string reply;  // names the rule when it is to be deleted
    std::uint8_t family, action;
    std::uint32_t priority, table, target;
    std::string device;  // only for what comes from there; "lo" for what this machine sends
    bool is_ours;        // see own_rule()

    bool leads_to_own_table() const;
};

Result<std::vector<RoutingRule>> list_routing_rules(Netlink const& kernel);

// What the message of a rule that leads to a table begins with; attributes can follow. Rules of our own bear a mark, by
// which the kernel tells them from others that are the same, and a later run finds those that this one has left.
struct RuleTarget {
    std::uint8_t family;
    std::uint32_t priority, table;
};
struct RuleScope {
    std::optional<IpPrefix> to = {}, from = {};
    bool is_inverted = false;  // for all that doesn't match
};
std::string own_rule(RuleTarget const& target, RuleScope const& scope = {});
// Does nothing if that is so already.
Result<> set_own_rule(Netlink const& kernel, std::string_view rule, bool wanted);
Result<std::set<std::uint32_t>> list_tables_with_routes(Netlink const& kernel);

}  // namespace tolmo
