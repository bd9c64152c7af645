/*
 * Translates between the kernel's routing rules and the structures of this program, by netlink
 * messages. Listing asks for a dump and reads each reply's fixed header and attributes. own_rule()
 * builds the bytes of a rule, and set_own_rule() sends the same bytes to add or to delete it. The
 * mark that own_rule() writes is what list_routing_rules() looks for to set is_ours.
 */
#include <linux/fib_rules.h>
#include <linux/rtnetlink.h>
#include <sys/socket.h>

#include "base/system_error.h"
#include "platform/routing_rules.h"

namespace tolmo {

namespace {

// Has to stay one byte wide: its bytes are sent as the attribute and compared with the whole
// attribute of a listed rule.
constexpr std::uint8_t own_mark =
    117;  // as the "protocol" that has set a rule: a number that no known program uses

}  // namespace

// True for rules of other programs too, if they lead to a table besides the kernel's three
// standard ones; is_ours isn't considered.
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
            // The header's table field has only 8 bits, so a table such as 1000 is found in the
            // attribute alone, which therefore comes first. The device is copied up to its
            // terminating zero.
            RoutingRule rule{
                .reply = {},
                .family = family,
                .action = header.action,
                .priority = number(FRA_PRIORITY).value_or(0),
                .table = number(FRA_TABLE).value_or(header.table),
                .target = number(FRA_GOTO).value_or(0),
                .device = attribute_in(reply, sizeof header, FRA_IIFNAME).value_or("").data(),
                .is_ours = attribute_in(reply, sizeof header, FRA_PROTOCOL) == bytes_of(own_mark)};
            // Only now, since all fields above are read from the reply's bytes.
            rule.reply = std::move(reply);
            rules.push_back(std::move(rule));
        }
    }
    return rules;
}

std::string own_rule(RuleTarget const& target, RuleScope const& scope) {
    auto const length = [](auto const& prefix) {
        return static_cast<std::uint8_t>(prefix ? prefix->length : 0);
    };
    fib_rule_hdr const header{.family = target.family,
                              .dst_len = length(scope.to),
                              .src_len = length(scope.from),
                              .action = FR_ACT_TO_TBL,
                              .flags = scope.is_inverted ? std::uint32_t{FIB_RULE_INVERT} : 0};
    auto rule = bytes_of(header) + netlink_attribute(FRA_PRIORITY, bytes_of(target.priority)) +
                netlink_attribute(FRA_TABLE, bytes_of(target.table)) +
                netlink_attribute(FRA_PROTOCOL, bytes_of(own_mark));
    if (scope.to) rule += netlink_attribute(FRA_DST, scope.to->ip.octets());
    if (scope.from) rule += netlink_attribute(FRA_SRC, scope.from->ip.octets());
    return rule;
}

Result<> set_own_rule(Netlink const& kernel, std::string_view rule, bool wanted) {
    // Without NLM_F_EXCL the kernel would add a second, equal rule instead of answering EEXIST.
    auto const set =
        kernel.ask(wanted ? netlink_message(RTM_NEWRULE, NLM_F_ACK | NLM_F_CREATE | NLM_F_EXCL, rule)
                          : netlink_message(RTM_DELRULE, NLM_F_ACK, rule));
    // EEXIST when adding and ENOENT when deleting mean that the wanted state is there already.
    if (set || is_system_error(set.failure(), wanted ? EEXIST : ENOENT)) return {};
    return set.failure().context("failed to change a routing rule");
}

Result<std::set<std::uint32_t>> list_tables_with_routes(Netlink const& kernel) {
    std::set<std::uint32_t> tables;
    // One dump covers all address families. A table with many routes appears once in the set, one
    // without routes not at all.
    rtmsg const any{.rtm_family = AF_UNSPEC};
    for (auto const& reply : TRY(kernel.ask(netlink_message(RTM_GETROUTE, NLM_F_DUMP, bytes_of(any)))))
        tables.insert(number_in(reply, sizeof any, RTA_TABLE).value_or(header_of<rtmsg>(reply).rtm_table));
    return tables;
}

}  // namespace tolmo
