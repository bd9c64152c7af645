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
    std::string device;         // only for what comes from there; "lo" for what this machine sends
    bool is_for_all_but_names;  // for every port but that of DNS
    bool is_ours;               // see own_rule()

    bool leads_to_own_table() const;
};

Result<std::vector<RoutingRule>> list_routing_rules(Netlink const& kernel);

// What the message of a rule that leads to a table begins with. Rules of our own bear a mark, by which the kernel tells
// them from others that are the same, and a later run finds those that this one has left.
std::string own_rule(std::uint8_t family, std::uint32_t priority, std::uint32_t table,
                     IpPrefix const* to = nullptr);
// Does nothing if that is so already.
Result<> set_own_rule(Netlink const& kernel, std::string_view rule, bool wanted);
// Has this machine's DNS queries leave as its main table says, whatever the rules after this priority do with them.
Result<> set_names_use_main_table(Netlink const& kernel, std::uint8_t family, std::uint32_t priority,
                                  bool wanted);
Result<std::set<std::uint32_t>> list_tables_with_routes(Netlink const& kernel);

}  // namespace tolmo
