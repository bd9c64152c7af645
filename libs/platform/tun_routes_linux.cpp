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

constexpr std::size_t most_ranges =
    50;  // an ordinary user can change them at will, and each costs all traffic time

// What the core has set up for one version of IP. When it starts or ends TUN mode, it removes all rules with its eleven
// priorities, and fails if another program does so at the same time. So ours lie around these.
struct CoreRules {
    std::uint8_t family;
    std::string device;
    std::uint32_t table;  // leads to the device
    std::uint32_t last;   // the last priority, whose rule does nothing
    bool leaves_out_senders;

    std::uint32_t before() const { return last - 11; }
    std::uint32_t after() const { return last + 1; }
};

std::optional<CoreRules> find_core_rules(std::vector<RoutingRule> const& all, std::uint8_t family) {
    std::vector<RoutingRule> rules;
    std::ranges::copy_if(all, std::back_inserter(rules),
                         [&](RoutingRule const& rule) { return rule.family == family && !rule.is_ours; });
    auto const main = std::ranges::find_if(rules, &RoutingRule::is_for_all_but_names);
    // What comes out of the device skips the rest of the core's rules.
    auto const way_out = std::find_if(main, rules.end(), [](RoutingRule const& rule) {
        return rule.action == FR_ACT_GOTO && !rule.device.empty() && rule.device != "lo";
    });
    if (way_out == rules.end()) return std::nullopt;
    auto const last = std::ranges::find(rules, way_out->target, &RoutingRule::priority);
    if (last == rules.end()) return std::nullopt;  // it is still setting them
    auto const table = std::find_if(way_out, last, std::mem_fn(&RoutingRule::leads_to_own_table));
    if (table == last) return std::nullopt;
    return CoreRules{.family = family,
                     .device = way_out->device,
                     .table = table->table,
                     .last = last->priority,
                     .leaves_out_senders = std::any_of(rules.begin(), main, [&](RoutingRule const& rule) {
                         return rule.action == FR_ACT_GOTO && rule.target == last->priority &&
                                rule.device.empty();
                     })};
}

// Where a profile has the core make up addresses that local networks have, or a large part of all, a rule for them would
// cut the machine off from its own network. There the core's rules do alone.
bool may_be_local_network(IpPrefix const& range) {
    if (range.length < (range.ip.family == AF_INET ? 8U : 16U)) return true;
    static constexpr char const* networks[] = {"10.0.0.0/8",    "100.64.0.0/10",  "169.254.0.0/16",
                                               "172.16.0.0/12", "192.168.0.0/16", "fe80::/10"};
    return std::ranges::any_of(networks, [&](auto const* text) {
        auto const network = *IpPrefix::parse(text);
        return network.holds(range) || range.holds(network);
    });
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

std::string udp_rule(CoreRules const& core) {
    using namespace std::string_view_literals;
    constexpr std::uint8_t udp = IPPROTO_UDP;
    constexpr std::uint32_t no_mark = 0, whole_mark = UINT32_MAX;
    auto rule = own_rule(core.family, core.after(), core.table) + netlink_attribute(FRA_IIFNAME, "lo\0"sv) +
                netlink_attribute(FRA_IP_PROTO, bytes_of(udp)) +
                netlink_attribute(FRA_FWMARK, bytes_of(no_mark)) +
                netlink_attribute(FRA_FWMASK, bytes_of(whole_mark));
    // That check asks for root's way.
    if (core.family == AF_INET && checks_way_back_strictly())
        rule +=
            netlink_attribute(FRA_UID_RANGE, bytes_of(fib_rule_uid_range{.start = 1, .end = UINT32_MAX - 1}));
    return rule;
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
        if (auto const core = find_core_rules(*rules, family); core && is_cores(core->device))
            found.push_back(*core);

    std::vector<std::string> wanted;
    if (!found.empty())
        for (auto const& range : fake_addresses_())
            if (!may_be_local_network(range) && made_up_.size() < most_ranges)
                made_up_.try_emplace(range.text(), range);
    for (auto const& core : found) {
        for (auto const& [_, range] : made_up_)
            if (range.ip.family == core.family)
                wanted.push_back(own_rule(core.family, core.before(), core.table, &range));
        if (!core.leaves_out_senders) wanted.push_back(udp_rule(core));
    }
    set_rules(std::move(wanted));

    std::map<int, unsigned> devices;
    for (auto const& core : found) {
        if (others_have_traffic_of(core.device, core.family)) continue;
        auto const device = devices[core.family] = if_nametoindex(core.device.c_str());
        if (devices_[core.family] != device)
            report_if_failed(end_direct_connections(core.family, core.device, core_));
    }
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
