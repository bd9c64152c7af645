// Nodes and groups as the core reports them.
#pragma once

#include "corelink/keys.h"
#include "corelink/words.h"

namespace tolmo::corelink {

// One measurement; a delay of 0 is a failed one.
struct DelayHistory {
    Text time;
    std::uint16_t delay = 0;  // in milliseconds

    static constexpr auto rules = as_named;
    static constexpr auto fields = std::array{
        field<&DelayHistory::time>(),
        field<&DelayHistory::delay>(),
    };
};

// The measurements for one test URL.
struct Extra {
    bool alive = false;
    std::vector<DelayHistory> history;

    static constexpr auto rules = as_named;
    static constexpr auto fields = std::array{
        field<&Extra::alive>(),
        field<&Extra::history>(),
    };
};

struct Proxy {
    std::optional<std::vector<Text>> all;  // a group's members; a node has none
    std::optional<Text> expected_status;
    std::optional<Text> fixed;  // the member that overrides a group's automatic choice
    std::optional<bool> hidden;
    std::optional<Text> icon;
    std::optional<Text> now;  // the member that a group uses
    std::optional<Text> test_url;
    std::optional<Text> id;
    bool alive = false;
    std::vector<DelayHistory> history;
    NameMap<Extra> extra;  // by test address
    Text name;
    bool udp = false;
    bool uot = false;
    Open<ProxyType> type;
    bool xudp = false;
    bool tfo = false;
    bool mptcp = false;
    bool smux = false;
    Text interface;
    Text dialer_proxy;
    std::int32_t routing_mark = 0;
    Text provider_name;
    Mapping extra_keys;

    static constexpr auto rules = in_camel_case;
    static constexpr auto fields = std::array{
        field<&Proxy::all>().omitted(),
        field<&Proxy::expected_status>().omitted(),
        field<&Proxy::fixed>().omitted(),
        field<&Proxy::hidden>().omitted(),
        field<&Proxy::icon>().omitted(),
        field<&Proxy::now>().omitted(),
        field<&Proxy::test_url>().omitted(),
        field<&Proxy::id>().omitted(),
        field<&Proxy::alive>(),
        field<&Proxy::history>(),
        field<&Proxy::extra>(),
        field<&Proxy::name>(),
        field<&Proxy::udp>(),
        field<&Proxy::uot>(),
        field<&Proxy::type>(),
        field<&Proxy::xudp>(),
        field<&Proxy::tfo>(),
        field<&Proxy::mptcp>(),
        field<&Proxy::smux>(),
        field<&Proxy::interface>(),
        field<&Proxy::dialer_proxy>().read_as("dialer-proxy"),
        field<&Proxy::routing_mark>().read_as("routing-mark"),
        field<&Proxy::provider_name>().read_as("provider-name"),
        other_keys<&Proxy::extra_keys>(),
    };
};

// All nodes and groups by name.
struct Proxies {
    NameMap<Proxy> proxies;

    static constexpr auto rules = as_named;
    static constexpr auto fields = std::array{field<&Proxies::proxies>()};
};

// Only the groups, in the core's order.
struct Groups {
    std::vector<Proxy> proxies;

    static constexpr auto rules = as_named;
    static constexpr auto fields = std::array{field<&Groups::proxies>()};
};

// The delays of a group's members.
using GroupDelays = NameMap<std::uint32_t>;

struct ProxyDelay {
    std::uint32_t delay = 0;  // in milliseconds; 0: no answer

    static constexpr auto rules = as_named;
    static constexpr auto fields = std::array{field<&ProxyDelay::delay>()};
};

}  // namespace tolmo::corelink
