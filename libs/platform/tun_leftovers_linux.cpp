#include "platform/tun_leftovers.h"

#include <algorithm>
#include <cstring>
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

#include "base/descriptor.h"
#include "base/system_error.h"

namespace tolmo {

namespace {

// The core's own names and numbers, unless its configuration gives others for the rules.
constexpr std::string_view firewall_table("mihomo\0", 7);
constexpr std::uint32_t rules_at_most = 10;  // below the last one, which does nothing

template <class Header>
std::string bytes_of(Header const& header) {
    return {reinterpret_cast<char const*>(&header), sizeof header};
}

// A netlink message with its header and what follows it.
std::string message(std::uint16_t type, std::uint16_t flags, std::string_view content) {
    nlmsghdr const header{.nlmsg_len = static_cast<std::uint32_t>(sizeof(nlmsghdr) + content.size()),
                          .nlmsg_type = type,
                          .nlmsg_flags = static_cast<std::uint16_t>(NLM_F_REQUEST | flags),
                          .nlmsg_seq = 0,
                          .nlmsg_pid = 0};
    auto text = bytes_of(header) + std::string(content);
    text.resize(NLMSG_ALIGN(text.size()));
    return text;
}

std::string attribute(std::uint16_t type, std::string_view value) {
    nlattr const header{static_cast<std::uint16_t>(sizeof(nlattr) + value.size()), type};
    return bytes_of(header) + std::string(value);
}

class Netlink {
public:
    explicit Netlink(int protocol) : socket_(socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, protocol)) {}

    // Returns the content of all replies. A refusal is a SystemError.
    Result<std::vector<std::string>> ask(std::string_view request) const {
        std::vector<std::string> replies;
        if (!socket_ || send(socket_.get(), request.data(), request.size(), 0) < 0) return SystemError();
        std::vector<char> buffer(64 << 10);
        for (;;) {
            auto const size = recv(socket_.get(), buffer.data(), buffer.size(), 0);
            if (size < 0) return SystemError();
            std::string_view rest(buffer.data(), size);
            for (nlmsghdr header{}; rest.size() >= sizeof header;
                 rest.remove_prefix(std::min<std::size_t>(rest.size(), NLMSG_ALIGN(header.nlmsg_len)))) {
                std::memcpy(&header, rest.data(), sizeof header);
                auto const content = rest.substr(sizeof header, header.nlmsg_len - sizeof header);
                if (header.nlmsg_type == NLMSG_DONE) return replies;
                if (header.nlmsg_type == NLMSG_ERROR) {
                    nlmsgerr error{};
                    std::memcpy(&error, content.data(), sizeof error);
                    if (error.error != 0) return SystemError(-error.error);
                    return replies;
                }
                replies.emplace_back(content);
            }
        }
    }

private:
    Descriptor socket_;
};

// A reply's fixed part, and one of its attributes that is a number.
template <class Header>
Header header_of(std::string_view reply) {
    Header header{};
    std::memcpy(&header, reply.data(), std::min(sizeof header, reply.size()));
    return header;
}

std::optional<std::uint32_t> number_in(std::string_view reply, std::size_t header_size, std::uint16_t type) {
    for (auto rest = reply.substr(std::min(reply.size(), NLMSG_ALIGN(header_size)));
         rest.size() >= sizeof(nlattr);) {
        auto const found = header_of<nlattr>(rest);
        if (found.nla_len < sizeof found) break;
        if (found.nla_type == type && found.nla_len == sizeof found + sizeof(std::uint32_t))
            return header_of<std::uint32_t>(rest.substr(sizeof found));
        rest.remove_prefix(std::min<std::size_t>(rest.size(), NLA_ALIGN(found.nla_len)));
    }
    return std::nullopt;
}

struct Rule {
    std::string reply;  // names the rule when it is to be deleted
    std::uint8_t action;
    std::uint32_t priority, table, target;

    bool leads_to_own_table() const {
        return action == FR_ACT_TO_TBL && table != RT_TABLE_MAIN && table != RT_TABLE_LOCAL &&
               table != RT_TABLE_DEFAULT;
    }
};

Result<std::vector<Rule>> list_rules(Netlink const& kernel) {
    std::vector<Rule> rules;
    for (std::uint8_t const family : {AF_INET, AF_INET6}) {
        fib_rule_hdr const any{.family = family};
        for (auto& reply : TRY(kernel.ask(message(RTM_GETRULE, NLM_F_DUMP, bytes_of(any))))) {
            auto const header = header_of<fib_rule_hdr>(reply);
            auto const number = [&](std::uint16_t type) { return number_in(reply, sizeof header, type); };
            Rule rule{.reply = {},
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
    for (std::uint8_t const family : {AF_INET, AF_INET6}) {
        rtmsg const any{.rtm_family = family};
        for (auto const& reply : TRY(kernel.ask(message(RTM_GETROUTE, NLM_F_DUMP, bytes_of(any)))))
            tables.insert(
                number_in(reply, sizeof(rtmsg), RTA_TABLE).value_or(header_of<rtmsg>(reply).rtm_table));
    }
    return tables;
}

// The rules of one device: some lead to its table, and some past the others, to a last one that does nothing. Nothing
// if that table has routes or if these aren't a device's rules at all.
std::vector<Rule> rules_of_lost_device(std::vector<Rule> const& rules, std::uint32_t last,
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
    std::vector<Rule> lost;
    std::ranges::copy_if(rules, std::back_inserter(lost), [&](Rule const& rule) {
        return (rule.priority >= first && rule.priority <= last) ||
               (rule.leads_to_own_table() && lost_tables.contains(rule.table));
    });
    return lost;
}

Result<> remove_firewall_table() {
    nfgenmsg const batch{
        .nfgen_family = AF_UNSPEC, .version = NFNETLINK_V0, .res_id = htons(NFNL_SUBSYS_NFTABLES)};
    nfgenmsg const table{.nfgen_family = NFPROTO_INET, .version = NFNETLINK_V0, .res_id = 0};
    auto const removed = Netlink(NETLINK_NETFILTER)
                             .ask(message(NFNL_MSG_BATCH_BEGIN, 0, bytes_of(batch)) +
                                  message(NFNL_SUBSYS_NFTABLES << 8 | NFT_MSG_DELTABLE, NLM_F_ACK,
                                          bytes_of(table) + attribute(NFTA_TABLE_NAME, firewall_table)) +
                                  message(NFNL_MSG_BATCH_END, 0, bytes_of(batch)));
    // Absent, or the kernel has no such firewall.
    if (removed || is_system_error(removed.failure(), ENOENT) ||
        is_system_error(removed.failure(), EOPNOTSUPP) || is_system_error(removed.failure(), EPROTONOSUPPORT))
        return {};
    return removed.failure().context("failed to remove the firewall table of a killed core");
}

}  // namespace

Result<> remove_tun_leftovers() {
    Netlink const kernel(NETLINK_ROUTE);
    auto const rules = TRY(list_rules(kernel).context("failed to list the routing rules"));
    auto const tables = TRY(list_tables_with_routes(kernel).context("failed to list the routes"));
    std::map<std::string, Rule> lost;
    for (auto const& rule : rules)
        if (rule.action == FR_ACT_NOP)
            for (auto& one : rules_of_lost_device(rules, rule.priority, tables)) lost.emplace(one.reply, one);
    if (lost.empty()) return {};
    // First, since without the rules the next call would see no reason to.
    TRY(remove_firewall_table());
    for (auto const& [reply, rule] : lost)
        if (auto const removed = kernel.ask(message(RTM_DELRULE, NLM_F_ACK, reply));
            !removed && !is_system_error(removed.failure(), ENOENT))
            return removed.failure().context("failed to remove a routing rule of a killed core");
    return {};
}

}  // namespace tolmo
