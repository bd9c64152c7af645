// What the page shows of the running core: its groups, its nodes and their providers, already joined.
//
//     {"schemaVersion":1,"orderSource":"runtime",…,
//      "groups":[{"name":"Auto","type":"URLTest","now":"HK 01",…,
//                 "members":[{"kind":"node","name":"HK 01","recordId":"c:3"},…]},…],
//      "records":{"c:3":{"recordId":"c:3","name":"HK 01","type":"Vmess",…},…},…}
//
// Every node is in `records` once, under an id that holds for this one view. Everything else names it by
// that id.
#pragma once

#include "corelink/proxy.h"

namespace tolmo {

struct ProxyCapabilities {
    bool udp = false;
    bool xudp = false;
    bool tfo = false;
    bool mptcp = false;
    bool smux = false;

    static constexpr auto fields = std::array{
        field<&ProxyCapabilities::udp>(),  field<&ProxyCapabilities::xudp>(),
        field<&ProxyCapabilities::tfo>(),  field<&ProxyCapabilities::mptcp>(),
        field<&ProxyCapabilities::smux>(),
    };
};

// The cases of the two choices below.
namespace proxy_view {

inline constexpr Rules rules{.keys_read = Spelling::camelCase, .keys_written = Spelling::camelCase};

struct Core {
    Text proxy_name;

    static constexpr auto rules = proxy_view::rules;
    static constexpr auto fields = std::array{field<&Core::proxy_name>()};
};
struct Provider {
    Text provider_name;
    Text proxy_name;

    static constexpr auto rules = proxy_view::rules;
    static constexpr auto fields =
        std::array{field<&Provider::provider_name>(), field<&Provider::proxy_name>()};
};

struct Group {
    Text name;

    static constexpr auto fields = std::array{field<&Group::name>()};
};
struct Node {
    Text name;
    Text record_id;

    static constexpr auto rules = proxy_view::rules;
    static constexpr auto fields = std::array{field<&Node::name>(), field<&Node::record_id>()};
};

enum class ProxyMemberUnresolvedReason : std::uint8_t {
    Missing,              // no node or group has the name
    Ambiguous,            // several providers have it, and nothing tells which one is meant
    ProviderUnavailable,  // the core didn't tell its providers
};
constexpr auto words(ProxyMemberUnresolvedReason) {
    using enum ProxyMemberUnresolvedReason;
    return std::array{
        word(Missing, "missing"),
        word(Ambiguous, "ambiguous"),
        word(ProviderUnavailable, "provider-unavailable"),
    };
}
struct Unresolved {
    Text name;
    ProxyMemberUnresolvedReason reason;

    static constexpr auto fields = std::array{field<&Unresolved::name>(), field<&Unresolved::reason>()};
};

}  // namespace proxy_view

struct ProxyNodeSource : std::variant<proxy_view::Core, proxy_view::Provider> {
    using variant::variant;
    static constexpr Rules rules{.keys_written = Spelling::camelCase, .tag = "kind"};
};

struct ProxyMemberRef : std::variant<proxy_view::Group, proxy_view::Node, proxy_view::Unresolved> {
    using variant::variant;
    static constexpr Rules rules{.keys_written = Spelling::camelCase, .tag = "kind"};
};

struct ProxyGroupView {
    Text name;
    Text proxy_type;
    std::optional<Text> now;
    std::optional<Text> fixed;
    std::optional<bool> hidden;
    std::optional<Text> icon;
    std::optional<Text> test_url;
    std::vector<corelink::DelayHistory> history;
    ProxyCapabilities capabilities;
    std::vector<ProxyMemberRef> members;

    static constexpr auto rules = proxy_view::rules;
    static constexpr auto fields = std::array{
        field<&ProxyGroupView::name>(),
        field<&ProxyGroupView::proxy_type>().key("type"),
        field<&ProxyGroupView::now>().omitted(),
        field<&ProxyGroupView::fixed>().omitted(),
        field<&ProxyGroupView::hidden>().omitted(),
        field<&ProxyGroupView::icon>().omitted(),
        field<&ProxyGroupView::test_url>().omitted(),
        field<&ProxyGroupView::history>(),
        field<&ProxyGroupView::capabilities>().flattened(),
        field<&ProxyGroupView::members>(),
    };
};

struct ProxyNodeView {
    Text record_id;
    Text name;
    Text proxy_type;
    std::vector<corelink::DelayHistory> history;
    std::optional<Text> id;
    std::optional<bool> hidden;
    std::optional<Text> icon;
    std::optional<Text> test_url;
    ProxyCapabilities capabilities;
    ProxyNodeSource source;

    static constexpr auto rules = proxy_view::rules;
    static constexpr auto fields = std::array{
        field<&ProxyNodeView::record_id>(),
        field<&ProxyNodeView::name>(),
        field<&ProxyNodeView::proxy_type>().key("type"),
        field<&ProxyNodeView::history>(),
        field<&ProxyNodeView::id>().omitted(),
        field<&ProxyNodeView::hidden>().omitted(),
        field<&ProxyNodeView::icon>().omitted(),
        field<&ProxyNodeView::test_url>().omitted(),
        field<&ProxyNodeView::capabilities>().flattened(),
        field<&ProxyNodeView::source>(),
    };
};

enum class ProxyProviderVehicleType : std::uint8_t { Http, File, Inline };
constexpr auto words(ProxyProviderVehicleType) {
    using enum ProxyProviderVehicleType;
    return std::array{word(Http, "HTTP"), word(File, "File"), word(Inline, "Inline")};
}

// In bytes; `expire` as the core gives it.
struct ProxySubscriptionInfo {
    std::int64_t upload;
    std::int64_t download;
    std::int64_t total;
    std::int64_t expire;

    static constexpr auto fields = std::array{
        field<&ProxySubscriptionInfo::upload>(),
        field<&ProxySubscriptionInfo::download>(),
        field<&ProxySubscriptionInfo::total>(),
        field<&ProxySubscriptionInfo::expire>(),
    };
};

struct ProxyProviderView {
    Text name;
    ProxyProviderVehicleType vehicle_type;
    std::optional<Text> updated_at;
    std::optional<ProxySubscriptionInfo> subscription_info;
    std::vector<Text> proxy_record_ids;

    static constexpr auto rules = proxy_view::rules;
    static constexpr auto fields = std::array{
        field<&ProxyProviderView::name>(),
        field<&ProxyProviderView::vehicle_type>(),
        field<&ProxyProviderView::updated_at>().omitted(),
        field<&ProxyProviderView::subscription_info>().omitted(),
        field<&ProxyProviderView::proxy_record_ids>(),
    };
};

// Whether the order of the groups is that of the runtime configuration, or of their names.
enum class ProxyViewOrderSource : std::uint8_t { Runtime, Fallback };
constexpr auto words(ProxyViewOrderSource) {
    return std::array{word(ProxyViewOrderSource::Runtime, "runtime"),
                      word(ProxyViewOrderSource::Fallback, "fallback")};
}

enum class ProxyViewProviderState : std::uint8_t { Ready, Unavailable };
constexpr auto words(ProxyViewProviderState) {
    return std::array{word(ProxyViewProviderState::Ready, "ready"),
                      word(ProxyViewProviderState::Unavailable, "unavailable")};
}

struct ProxyViewV1 {
    std::uint8_t schema_version = 1;
    ProxyViewOrderSource order_source;
    ProxyViewProviderState provider_state;
    std::optional<ProxyGroupView> global;  // the group "GLOBAL"
    std::optional<Text> direct;            // the id of the node "DIRECT"
    std::vector<ProxyGroupView> groups;    // all others
    std::map<Text, ProxyNodeView> records;
    std::vector<Text> standalone;  // the core's own nodes: "DIRECT", "REJECT", then the rest by name
    std::vector<ProxyProviderView> providers;

    static constexpr auto rules = proxy_view::rules;
    static constexpr auto fields = std::array{
        field<&ProxyViewV1::schema_version>(), field<&ProxyViewV1::order_source>(),
        field<&ProxyViewV1::provider_state>(), field<&ProxyViewV1::global>(),
        field<&ProxyViewV1::direct>(),         field<&ProxyViewV1::groups>(),
        field<&ProxyViewV1::records>(),        field<&ProxyViewV1::standalone>(),
        field<&ProxyViewV1::providers>(),
    };
};

}  // namespace tolmo
