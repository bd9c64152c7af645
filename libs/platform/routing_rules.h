// The kernel's routing rules, which say what traffic looks for its route in which table.
#pragma once

#include <set>

#include "platform/netlink.h"

namespace tolmo {

struct RoutingRule {
    std::string reply;  // names the rule when it is to be deleted
    std::uint8_t family, action;
    std::uint32_t priority, table, target;
    bool is_for_all_but_names;  // for every port but that of DNS

    bool leads_to_own_table() const;
};

Result<std::vector<RoutingRule>> list_routing_rules(Netlink const& kernel);
// Has this machine's DNS queries leave as its main table says, whatever the rules after this priority do with them.
Result<> set_names_use_main_table(Netlink const& kernel, std::uint8_t family, std::uint32_t priority,
                                  bool wanted);
Result<std::set<std::uint32_t>> list_tables_with_routes(Netlink const& kernel);

}  // namespace tolmo
