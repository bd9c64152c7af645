// The core's TUN settings. Each field is the core's setting of the same name.
#pragma once

#include "corelink/keys.h"
#include "corelink/words.h"

namespace tolmo::corelink {

// Of an empty object, the page gets the seven members that aren't optional, with their defaults;
// the optional ones appear when the core has sent a value. tun_state doesn't use this record: it
// looks up the core's own keys in the reported value, so a change here doesn't reach it.
struct TunConfig {
    bool enable = false;
    Text device;
    // "Mixed" if the core doesn't tell. A word that came, such as "gVisor", is written back as it
    // was.
    Open<TunStack> stack;
    // Not optional, unlike the other lists: the page gets [] if the key is missing.
    std::vector<Text> dns_hijack;
    bool auto_route = false;
    bool auto_detect_interface = false;
    // Null counts as absent here, so the page then gets no "mtu" at all.
    std::optional<std::uint32_t> mtu;
    std::optional<bool> gso;
    std::optional<std::uint32_t> gso_max_size;
    // An optional list tells an empty one from a missing one. tun_state looks for IPv4 traffic if
    // the core reports items under this key, and for IPv6 traffic if it does so under the next.
    std::optional<std::vector<Text>> inet4_address;
    std::optional<std::vector<Text>> inet6_address;
    std::optional<std::int64_t> iproute2_table_index;
    std::optional<std::int64_t> iproute2_rule_index;
    std::optional<bool> auto_redirect;
    std::optional<std::uint32_t> auto_redirect_input_mark;
    std::optional<std::uint32_t> auto_redirect_output_mark;
    // The digit stays with its word in both spellings:
    // "auto-redirect-iproute2-fallback-rule-index" is read, and
    // "autoRedirectIproute2FallbackRuleIndex" is written.
    std::optional<std::int64_t> auto_redirect_iproute2_fallback_rule_index;
    std::optional<std::vector<Text>> loopback_address;
    std::optional<bool> strict_route;
    // May mix both families; tun_state sorts the prefixes by family. If there are none for a
    // family, it takes every address of it as included.
    std::optional<std::vector<Text>> route_address;
    // With items under this key, tun_state no longer asks for a route, since one destination
    // doesn't tell what gets to the device. The same goes for the excluded set, for
    // include_interface and for the user IDs and their ranges.
    std::optional<std::vector<Text>> route_address_set;
    std::optional<std::vector<Text>> route_exclude_address;
    std::optional<std::vector<Text>> route_exclude_address_set;
    std::optional<std::vector<Text>> include_interface;
    std::optional<std::vector<Text>> exclude_interface;
    std::optional<std::vector<std::uint32_t>> include_uid;
    std::optional<std::vector<Text>> include_uid_range;
    std::optional<std::vector<std::uint32_t>> exclude_uid;
    std::optional<std::vector<Text>> exclude_uid_range;
    // Single ports are numbers up to 65535, and a greater one makes the record unreadable. Ranges
    // have a list of their own, as text.
    std::optional<std::vector<std::uint16_t>> exclude_src_port;
    std::optional<std::vector<Text>> exclude_src_port_range;
    std::optional<std::vector<std::uint16_t>> exclude_dst_port;
    std::optional<std::vector<Text>> exclude_dst_port_range;
    // Signed, so -5 is accepted. As a list, it has no machine_word() below, unlike the single
    // 64-bit integers.
    std::optional<std::vector<std::int64_t>> include_android_user;
    std::optional<std::vector<Text>> include_package;
    std::optional<std::vector<Text>> exclude_package;
    std::optional<std::vector<Text>> include_mac_address;
    std::optional<std::vector<Text>> exclude_mac_address;
    std::optional<bool> endpoint_independent_nat;
    std::optional<std::int64_t> udp_timeout;
    std::optional<bool> disable_icmp_forwarding;
    // Written even if it is absent, so the page can't tell a 0 that was sent from a missing key.
    std::int64_t file_descriptor = 0;
    // tun_state adds these to the IPv4 prefixes of route_address, and does likewise with the three
    // lists below and their counterparts.
    std::optional<std::vector<Text>> inet4_route_address;
    std::optional<std::vector<Text>> inet6_route_address;
    std::optional<std::vector<Text>> inet4_route_exclude_address;
    std::optional<std::vector<Text>> inet6_route_exclude_address;
    std::optional<bool> recvmsgx;
    std::optional<bool> sendmsgx;
    // Keys that match no field in the core's spelling. "dnsHijack" comes here, as the field is
    // read from "dns-hijack", and both are then written under the same name.
    Mapping extra_keys;

    static constexpr auto rules = from_kebab_case_omitting;
    // This order is the order of the page's keys, whatever the order in the reply. other_keys
    // stands last, so unknown keys follow the known ones.
    static constexpr auto fields = std::array{
        field<&TunConfig::enable>(),
        field<&TunConfig::device>(),
        field<&TunConfig::stack>(),
        field<&TunConfig::dns_hijack>(),
        field<&TunConfig::auto_route>(),
        field<&TunConfig::auto_detect_interface>(),
        field<&TunConfig::mtu>(),
        field<&TunConfig::gso>(),
        field<&TunConfig::gso_max_size>(),
        field<&TunConfig::inet4_address>(),
        field<&TunConfig::inet6_address>(),
        field<&TunConfig::iproute2_table_index>().machine_word(),
        field<&TunConfig::iproute2_rule_index>().machine_word(),
        field<&TunConfig::auto_redirect>(),
        field<&TunConfig::auto_redirect_input_mark>(),
        field<&TunConfig::auto_redirect_output_mark>(),
        field<&TunConfig::auto_redirect_iproute2_fallback_rule_index>().machine_word(),
        field<&TunConfig::loopback_address>(),
        field<&TunConfig::strict_route>(),
        field<&TunConfig::route_address>(),
        field<&TunConfig::route_address_set>(),
        field<&TunConfig::route_exclude_address>(),
        field<&TunConfig::route_exclude_address_set>(),
        field<&TunConfig::include_interface>(),
        field<&TunConfig::exclude_interface>(),
        field<&TunConfig::include_uid>(),
        field<&TunConfig::include_uid_range>(),
        field<&TunConfig::exclude_uid>(),
        field<&TunConfig::exclude_uid_range>(),
        field<&TunConfig::exclude_src_port>(),
        field<&TunConfig::exclude_src_port_range>(),
        field<&TunConfig::exclude_dst_port>(),
        field<&TunConfig::exclude_dst_port_range>(),
        field<&TunConfig::include_android_user>(),
        field<&TunConfig::include_package>(),
        field<&TunConfig::exclude_package>(),
        field<&TunConfig::include_mac_address>(),
        field<&TunConfig::exclude_mac_address>(),
        field<&TunConfig::endpoint_independent_nat>(),
        field<&TunConfig::udp_timeout>().machine_word(),
        field<&TunConfig::disable_icmp_forwarding>(),
        field<&TunConfig::file_descriptor>().machine_word(),
        field<&TunConfig::inet4_route_address>(),
        field<&TunConfig::inet6_route_address>(),
        field<&TunConfig::inet4_route_exclude_address>(),
        field<&TunConfig::inet6_route_exclude_address>(),
        field<&TunConfig::recvmsgx>(),
        field<&TunConfig::sendmsgx>(),
        other_keys<&TunConfig::extra_keys>(),
    };
};

}  // namespace tolmo::corelink
