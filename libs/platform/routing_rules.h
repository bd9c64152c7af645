// The kernel's routing rules, which say what traffic looks for its route in which table.
#pragma once

#include <set>

#include "platform/netlink.h"

namespace tolmo {

struct RoutingRule {
    std::string reply;  // names the rule when it is to be deleted
    std::uint8_t family, action;
    std::uint32_t priority, table, target;

    bool leads_to_own_table() const;
};

Result<std::vector<RoutingRule>> list_routing_rules(Netlink const& kernel);
Result<std::set<std::uint32_t>> list_tables_with_routes(Netlink const& kernel);

}  // namespace tolmo
