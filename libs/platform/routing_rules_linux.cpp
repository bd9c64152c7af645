#include <linux/fib_rules.h>
#include <linux/rtnetlink.h>
#include <sys/socket.h>

#include "platform/routing_rules.h"

namespace tolmo {

bool RoutingRule::leads_to_own_table() const {
    return action == FR_ACT_TO_TBL && table != RT_TABLE_MAIN && table != RT_TABLE_LOCAL &&
           table != RT_TABLE_DEFAULT;
}

Result<std::vector<RoutingRule>> list_routing_rules(Netlink const& kernel) {
    std::vector<RoutingRule> rules;
    for (std::uint8_t const family : {AF_INET, AF_INET6}) {
        fib_rule_hdr const any{.family = family};
        for (auto& reply : TRY(kernel.ask(netlink_message(RTM_GETRULE, NLM_F_DUMP, bytes_of(any))))) {
            auto const header = header_of<fib_rule_hdr>(reply);
            auto const number = [&](std::uint16_t type) { return number_in(reply, sizeof header, type); };
            RoutingRule rule{.reply = {},
                             .family = family,
                             .action = header.action,
                             .priority = number(FRA_PRIORITY).value_or(0),
                             .table = number(FRA_TABLE).value_or(header.table),
                             .target = number(FRA_GOTO).value_or(0)};
            rule.reply = std::move(reply);
            rules.push_back(std::move(rule));
        }
    }
    return rules;
}

Result<std::set<std::uint32_t>> list_tables_with_routes(Netlink const& kernel) {
    std::set<std::uint32_t> tables;
    rtmsg const any{.rtm_family = AF_UNSPEC};
    for (auto const& reply : TRY(kernel.ask(netlink_message(RTM_GETROUTE, NLM_F_DUMP, bytes_of(any)))))
        tables.insert(number_in(reply, sizeof any, RTA_TABLE).value_or(header_of<rtmsg>(reply).rtm_table));
    return tables;
}

}  // namespace tolmo
