// Proxy and rule providers: the core's external sources of nodes and rules.
#pragma once

#include "corelink/proxy.h"

namespace tolmo::corelink {

struct RuleProvider {
    Open<RuleBehavior> behavior;
    Open<RuleFormat> format;
    Text name;
    std::uint32_t rule_count = 0;
    Open<ProviderType> type;
    Text updated_at;  // RFC 3339
    Open<VehicleType> vehicle_type;
    Mapping extra_keys;

    static constexpr auto rules = in_camel_case;
    static constexpr auto fields = std::array{
        field<&RuleProvider::behavior>(),     field<&RuleProvider::format>(),
        field<&RuleProvider::name>(),         field<&RuleProvider::rule_count>(),
        field<&RuleProvider::type>(),         field<&RuleProvider::updated_at>(),
        field<&RuleProvider::vehicle_type>(), other_keys<&RuleProvider::extra_keys>(),
    };
};

// A subscription's traffic and quota in bytes, and its expiry time.
struct SubScriptionInfo {
    std::int64_t upload = 0;
    std::int64_t download = 0;
    std::int64_t total = 0;
    std::int64_t expire = 0;

    static constexpr auto rules = as_named;
    static constexpr auto fields = std::array{
        field<&SubScriptionInfo::upload>("Upload"),
        field<&SubScriptionInfo::download>("Download"),
        field<&SubScriptionInfo::total>("Total"),
        field<&SubScriptionInfo::expire>("Expire"),
    };
};

struct ProxyProvider {
    Text name;
    Open<ProviderType> type;
    Open<VehicleType> vehicle_type;
    std::vector<Proxy> proxies;
    Text test_url;
    Text expected_status;
    std::optional<Text> updated_at;
    std::optional<SubScriptionInfo> subscription_info;
    Mapping extra_keys;

    static constexpr auto rules = in_camel_case;
    static constexpr auto fields = std::array{
        field<&ProxyProvider::name>(),
        field<&ProxyProvider::type>(),
        field<&ProxyProvider::vehicle_type>(),
        field<&ProxyProvider::proxies>(),
        field<&ProxyProvider::test_url>(),
        field<&ProxyProvider::expected_status>(),
        field<&ProxyProvider::updated_at>(),
        field<&ProxyProvider::subscription_info>(),
        other_keys<&ProxyProvider::extra_keys>(),
    };
};

// As the program itself reads a provider: without the nodes of one that the core generates for a group. They only
// repeat the group's members, but often make up most of the reply.
struct LeanProxyProvider : ProxyProvider {
    bool has_own_nodes() const { return vehicle_type != VehicleType::Compatible; }

    static constexpr auto fields = [] {
        auto fields = ProxyProvider::fields;
        std::ranges::find(fields, "proxies", &Field::name)->read_if<&LeanProxyProvider::has_own_nodes>();
        return fields;
    }();
};

struct RuleProviders {
    NameMap<RuleProvider> providers;

    static constexpr auto rules = as_named;
    static constexpr auto fields = std::array{field<&RuleProviders::providers>()};
};

struct ProxyProviders {
    NameMap<ProxyProvider> providers;

    static constexpr auto rules = as_named;
    static constexpr auto fields = std::array{field<&ProxyProviders::providers>()};
};

struct LeanProxyProviders {
    NameMap<LeanProxyProvider> providers;

    static constexpr auto rules = as_named;
    static constexpr auto fields = std::array{field<&LeanProxyProviders::providers>()};
};

}  // namespace tolmo::corelink
