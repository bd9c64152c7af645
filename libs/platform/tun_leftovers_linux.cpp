#include "platform/tun_leftovers.h"

#include <algorithm>
#include <map>
#include <set>
#include <vector>

#include <netinet/in.h>  // before the kernel's headers, which declare the same

#include <linux/fib_rules.h>
#include <linux/netfilter.h>
#include <linux/netfilter/nf_tables.h>
#include <linux/netfilter/nfnetlink.h>
#include <linux/rtnetlink.h>
#include <sys/socket.h>

#include "base/system_error.h"
#include "platform/routing_rules.h"

namespace tolmo {

namespace {

// The core's own names and numbers, unless its configuration gives others for the rules.
constexpr std::string_view firewall_table("mihomo\0", 7);
constexpr std::uint32_t rules_at_most = 10;  // below the last one, which does nothing

// The rules of one device: some lead to its table, and some past the others, to a last one that does nothing. Nothing
// if that table has routes or if these aren't a device's rules at all.
std::vector<RoutingRule> rules_of_lost_device(std::vector<RoutingRule> const& rules, std::uint32_t last,
                                              std::set<std::uint32_t> const& tables_with_routes) {
    auto first = last;
    std::set<std::uint32_t> lost_tables;
    for (auto const& rule : rules) {
        if (rule.priority > last || rule.priority + rules_at_most < last) continue;
        if (rule.leads_to_own_table()) {
            if (tables_with_routes.contains(rule.table)) return {};
            lost_tables.insert(rule.table);
        } else if (rule.action != FR_ACT_GOTO || rule.target > last) {
            continue;
        }
        first = std::min(first, rule.priority);
    }
    if (lost_tables.empty()) return {};
    std::vector<RoutingRule> lost;
    std::ranges::copy_if(rules, std::back_inserter(lost), [&](RoutingRule const& rule) {
        return (rule.priority >= first && rule.priority <= last) ||
               (rule.leads_to_own_table() && lost_tables.contains(rule.table));
    });
    return lost;
}

Result<> remove_firewall_table() {
    nfgenmsg const batch{
        .nfgen_family = AF_UNSPEC, .version = NFNETLINK_V0, .res_id = htons(NFNL_SUBSYS_NFTABLES)};
    nfgenmsg const table{.nfgen_family = NFPROTO_INET, .version = NFNETLINK_V0, .res_id = 0};
    auto const removed =
        Netlink(NETLINK_NETFILTER)
            .ask(netlink_message(NFNL_MSG_BATCH_BEGIN, 0, bytes_of(batch)) +
                 netlink_message(NFNL_SUBSYS_NFTABLES << 8 | NFT_MSG_DELTABLE, NLM_F_ACK,
                                 bytes_of(table) + netlink_attribute(NFTA_TABLE_NAME, firewall_table)) +
                 netlink_message(NFNL_MSG_BATCH_END, 0, bytes_of(batch)));
    // Absent, or the kernel has no such firewall.
    if (removed || is_system_error(removed.failure(), ENOENT) ||
        is_system_error(removed.failure(), EOPNOTSUPP) || is_system_error(removed.failure(), EPROTONOSUPPORT))
        return {};
    return removed.failure().context("failed to remove the firewall table of a killed core");
}

}  // namespace

Result<> remove_tun_leftovers() {
    Netlink const kernel(NETLINK_ROUTE);
    auto const rules = TRY(list_routing_rules(kernel).context("failed to list the routing rules"));
    auto const tables = TRY(list_tables_with_routes(kernel).context("failed to list the routes"));
    std::map<std::string, RoutingRule> lost;
    for (auto const& rule : rules)
        if (rule.action == FR_ACT_NOP)
            for (auto& one : rules_of_lost_device(rules, rule.priority, tables)) lost.emplace(one.reply, one);
    // First, since without the rules the next call would see no reason to.
    if (!lost.empty()) TRY(remove_firewall_table());
    bool const is_device_there = std::ranges::any_of(rules, [&](RoutingRule const& rule) {
        return rule.is_ours && rule.leads_to_own_table() && tables.contains(rule.table);
    });
    for (auto const& rule : rules)
        if (rule.is_ours && !is_device_there) lost.emplace(rule.reply, rule);
    for (auto const& [reply, rule] : lost)
        if (auto const removed = kernel.ask(netlink_message(RTM_DELRULE, NLM_F_ACK, reply));
            !removed && !is_system_error(removed.failure(), ENOENT))
            return removed.failure().context("failed to remove a routing rule of a killed core");
    return {};
}

}  // namespace tolmo
