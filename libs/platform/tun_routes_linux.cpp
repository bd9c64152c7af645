#include "platform/tun_routes.h"

#include <algorithm>

#include <linux/fib_rules.h>
#include <net/if.h>

#include "base/files.h"
#include "base/folder.h"
#include "platform/direct_connections.h"
#include "platform/network.h"
#include "platform/routing_rules.h"
#include "platform/tun_leftovers.h"

namespace tolmo {

namespace {

using namespace std::chrono_literals;

std::string const from_this_machine = netlink_attribute(FRA_IIFNAME, std::string_view("lo\0", 3));
constexpr std::size_t most_ranges =
    50;  // an ordinary user can change them at will, and each costs all traffic time

// What the core has set up for one version of IP.
struct CoreRules {
    std::uint8_t family;
    std::string device;
    std::uint32_t table;  // leads to the device
    std::uint32_t last;   // of its eleven priorities. That rule does nothing
    bool leaves_out_senders;
};

std::optional<CoreRules> find_core_rules(std::vector<RoutingRule> const& all, std::uint8_t family,
                                         std::function<bool(std::string const&)> const& is_cores) {
    // What comes out of the device skips the rest of the core's rules.
    auto const way_out = std::ranges::find_if(all, [&](RoutingRule const& rule) {
        return rule.family == family && rule.action == FR_ACT_GOTO && !rule.device.empty() &&
               rule.device != "lo" && is_cores(rule.device);
    });
    if (way_out == all.end()) return std::nullopt;
    CoreRules core{
        .family = family, .device = way_out->device, .table = 0, .last = 0, .leaves_out_senders = false};
    for (auto const& rule : all) {
        if (rule.family != family || rule.priority > way_out->target || rule.priority + 10 < way_out->target)
            continue;
        if (rule.leads_to_own_table()) core.table = rule.table;
        if (rule.action == FR_ACT_GOTO && rule.device.empty()) core.leaves_out_senders = true;
        core.last = rule.priority;
    }
    // Otherwise it is still setting them.
    return core.table != 0 && core.last == way_out->target ? std::optional(core) : std::nullopt;
}

// Where a profile has the core make up addresses that local networks have, or a large part of all, a rule for them would
// cut the machine off from its own network. There the core's rules do alone.
bool would_cut_off_network(IpPrefix const& range) {
    return range.length < (range.ip.family == AF_INET ? 8U : 16U) || may_be_local_network(range);
}

// Such a machine drops a packet if the answer would leave through another device. For UDP that would be the TUN device,
// and so the core itself would get no answers.
bool checks_way_back_strictly() {
    std::filesystem::path const settings = "/proc/sys/net/ipv4/conf";
    auto const has = [](std::filesystem::path const& device, std::string_view value) {
        return read_bytes(device / "rp_filter").value_or("").starts_with(value);
    };
    return !has(settings / "all", "2") &&
           std::ranges::any_of(list_folder(settings).value_or({}),
                               [&](auto const& device) { return has(device, "1"); });
}

std::string ports(std::uint16_t attribute, std::uint16_t first, std::uint16_t last) {
    return netlink_attribute(attribute, bytes_of(fib_rule_port_range{.start = first, .end = last}));
}

std::string udp_rule(CoreRules const& core) {
    constexpr std::uint8_t udp = IPPROTO_UDP;
    constexpr std::uint32_t no_mark = 0, whole_mark = UINT32_MAX;
    // Firewalls ask for the way back of a packet without its ports. If that led to the device, they would drop what the
    // core gets from its nodes. The kernel allows no range up to 65535, a port that it never gives out by itself.
    auto rule = own_rule({core.family, core.last + 1, core.table}) + from_this_machine +
                netlink_attribute(FRA_IP_PROTO, bytes_of(udp)) + ports(FRA_SPORT_RANGE, 1, 65534) +
                netlink_attribute(FRA_FWMARK, bytes_of(no_mark)) +
                netlink_attribute(FRA_FWMASK, bytes_of(whole_mark));
    // The kernel's own check has them, and asks for root's way.
    if (core.family == AF_INET && checks_way_back_strictly())
        rule +=
            netlink_attribute(FRA_UID_RANGE, bytes_of(fib_rule_uid_range{.start = 1, .end = UINT32_MAX - 1}));
    return rule;
}

// All rules of the table in the header. The kernel takes a rule for another one that says more, so one that comes and goes
// beside others needs a priority of its own.
std::vector<std::string> rules_beside(std::vector<CoreRules> const& found,
                                      std::map<std::string, IpPrefix> const& made_up,
                                      bool others_have_traffic) {
    auto const before_core = found.front().last - 11;
    auto const names = ports(FRA_DPORT_RANGE, 53, 53);
    std::vector<std::string> rules;
    for (auto const& core : found) {
        RuleTarget const device{core.family, before_core - 2, core.table};
        for (auto const& [_, range] : made_up)
            if (range.ip.family == core.family) rules.push_back(own_rule(device, {.to = range}));
        for (auto const& address : addresses_of_interface(core.device))
            if (auto const one = IpPrefix::parse(address + (core.family == AF_INET ? "/32" : "/128"));
                one && one->ip.family == core.family && !address.starts_with("fe80:"))
                rules.push_back(own_rule(device, {.from = one}) + from_this_machine);
        if (!core.leaves_out_senders) rules.push_back(udp_rule(core));
    }
    for (std::uint8_t const family : {AF_INET, AF_INET6}) {  // also the one that the device lacks
        if (others_have_traffic) rules.push_back(own_rule({family, before_core - 1, RT_TABLE_MAIN}) + names);
        std::uint32_t const too_short = family == AF_INET ? 7 : 47;
        rules.push_back(own_rule({family, before_core, RT_TABLE_MAIN}, {.is_inverted = true}) + names +
                        netlink_attribute(FRA_SUPPRESS_PREFIXLEN, bytes_of(too_short)));
    }
    rules.push_back(own_rule({AF_INET, before_core, RT_TABLE_MAIN}, {.to = IpPrefix::parse("224.0.0.0/3")}));
    return rules;
}

}  // namespace

TunRoutes::TunRoutes(pid_t core, std::function<std::vector<IpPrefix>()> fake_addresses,
                     std::function<void(std::string const&)> report)
    : core_(core),
      fake_addresses_(std::move(fake_addresses)),
      report_(std::move(report)),
      thread_("tun-routes", [this, changes = NetworkChanges::follow()](Wait const& wait) mutable {
          if (changes)
              follow(*changes, wait);
          else
              report_(fmt::format("failed to watch the routing rules: {}", changes.failure().full()));
      }) {}

void TunRoutes::follow(NetworkChanges& changes, Wait const& wait) {
    while (!wait.ended()) {
        look();
        // The made up addresses can change without the device.
        changes.wait_for_next(Wait(wait, rules_.empty() ? Duration::max() : 10s));
    }
    set_rules({});
    report_if_failed(remove_tun_leftovers());
}

void TunRoutes::look() {
    auto const rules = list_routing_rules(Netlink(NETLINK_ROUTE));
    if (!rules) return report_if_failed(rules.failure());
    std::vector<CoreRules> found;
    for (std::uint8_t const family : {AF_INET, AF_INET6})
        if (auto const core = find_core_rules(*rules, family, std::bind_front(&TunRoutes::is_cores, this)))
            found.push_back(*core);

    std::map<int, unsigned> devices;
    for (auto const& core : found)
        if (!others_have_traffic_of(core.device, core.family))
            devices[core.family] = if_nametoindex(core.device.c_str());
    if (!found.empty())
        for (auto const& range : fake_addresses_())
            if (!would_cut_off_network(range) && made_up_.size() < most_ranges)
                made_up_.try_emplace(range.text(), range);
    bool const others_have_traffic = devices.size() < found.size();
    set_rules(found.empty() ? std::vector<std::string>()
                            : rules_beside(found, made_up_, others_have_traffic));

    for (auto const& core : found)
        if (auto const device = devices.find(core.family);
            device != devices.end() && devices_[core.family] != device->second)
            report_if_failed(end_direct_connections(core.family, core.device, core_));
    devices_ = std::move(devices);
}

// Other programs' TUN devices can have the same rules.
bool TunRoutes::is_cores(std::string const& device) {
    auto const number = if_nametoindex(device.c_str());
    if (number != known_device_ && tun_devices_of(core_).contains(device)) known_device_ = number;
    return number && number == known_device_;
}

void TunRoutes::set_rules(std::vector<std::string> wanted) {
    Netlink const kernel(NETLINK_ROUTE);
    // All of them, since another program may have removed some.
    for (auto const& rule : wanted) report_if_failed(set_own_rule(kernel, rule, true));
    for (auto const& rule : rules_)
        if (std::ranges::count(wanted, rule) == 0) report_if_failed(set_own_rule(kernel, rule, false));
    rules_ = std::move(wanted);
}

void TunRoutes::report_if_failed(Result<> const& done) {
    if (done) return;
    auto text = done.failure().full();
    if (text != reported_) report_(text);
    reported_ = std::move(text);
}

}  // namespace tolmo
