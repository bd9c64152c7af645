#include "brask-tolmo-config-render/tun_check.h"

#include <algorithm>

#include "base/replace_all.h"
#include "data/core_boolean.h"
#include "platform/address.h"
#include "platform/network.h"

namespace tolmo {

namespace {

bool is_unset(Value const& value) { return value.is_null() || value == Value(""); }

bool can_be_device(Value const& name) { return name.text() && can_be_tun_device(name.text()->str()); }

// "8.8.8.8:53", "any:53" or "tcp://any:53"
bool is_hijacked_address(Value const& item) {
    auto const* text = item.untagged().text();
    if (!text) return false;
    auto address = text->view();
    if (auto const scheme = address.find("://"); scheme != address.npos) address.remove_prefix(scheme + 3);
    return SocketAddress::parse(replace_all(std::string(address), "any", "0.0.0.0")).has_value();
}

// Linux gives a device with a smaller MTU no IPv6 address.
bool is_possible_mtu(Value const& mtu, bool ipv6) {
    auto const number = mtu.integer();
    return number && (*number == 0 || (*number >= (ipv6 ? 1280 : 68) && *number <= 65535));
}

// The core removes all routing rules with its own eleven priorities. The system's have 0, 32766 and 32767, and without
// them the machine has no network until it is started again.
bool is_possible_rule_index(Value const& index) {
    auto const number = index.integer();
    return number && *number >= 0 && *number <= 32755;  // 0 stands for the core's default
}

// The core also removes the rules with this priority, which is meant to come after the system's.
bool is_possible_fallback_index(Value const& index) {
    auto const number = index.integer();
    return number && (*number == 0 || *number > 32767);
}

// The system's own tables, in which the core's routes would take the place of the network's.
bool is_possible_table(Value const& table) {
    auto const number = table.integer();
    return number && *number >= 0 && (*number < 253 || *number > 255);
}

}  // namespace

std::vector<TunFault> find_tun_faults(Mapping const& config) {
    std::vector<TunFault> faults;
    auto const& tun = config["tun"].untagged();
    auto const check = [&](std::string_view key, std::string_view reason, auto is_possible) {
        if (auto const& value = tun[key].untagged(); !is_unset(value) && !is_possible(value))
            faults.push_back({key, reason});
    };
    check("device",
          "The name of the TUN device must have at most 15 characters, without blanks and any of / : %, and "
          "be no other device's name.",
          can_be_device);
    check("dns-hijack", "DNS hijack needs IP addresses with a port, such as any:53 or 8.8.8.8:53.",
          [](Value const& value) {
              return !value.list() || std::ranges::all_of(*value.list(), is_hijacked_address);
          });
    check("mtu", "The MTU must be from 1280 to 65535, or from 68 while IPv6 is off.",
          [&](Value const& value) {
              return is_possible_mtu(value, core_boolean(config["ipv6"]).value_or(true));
          });
    check("iproute2-rule-index", "The core's routing rules need a priority up to 32755.",
          is_possible_rule_index);
    check("auto-redirect-iproute2-fallback-rule-index",
          "The core's last routing rule needs a priority above 32767.", is_possible_fallback_index);
    check("iproute2-table-index", "The core's routes need a table other than 253, 254 and 255.",
          is_possible_table);
    check(
        "auto-detect-interface",
        "Without the detection of the outgoing interface, the configuration must name one as interface-name. "
        "Otherwise the core's own connections would return to it.",
        [&](Value const& value) {
            return core_boolean(value).value_or(true) || !core_boolean(tun["auto-route"]).value_or(true) ||
                   !is_unset(config["interface-name"].untagged());
        });
    return faults;
}

}  // namespace tolmo
