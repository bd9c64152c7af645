/*
 * Turns the core's flat lists of proxies and providers into one view, in which each node has a
 * record with an id and the members of groups refer to these ids. ViewBuilder does all of it in
 * its constructor: it records the core's own nodes, then the providers' nodes, and builds the
 * groups last. The first two steps collect in `known_` what each name can stand for, and resolve()
 * looks the members up there. Where several providers have a node of the same name,
 * CandidateSelection uses the group's configuration to choose between them.
 */
#include "brask-tolmo-proxy-view/build_proxy_view.h"

#include <algorithm>
#include <utility>

#include "base/ascii_lower.h"

namespace tolmo {

namespace {

using corelink::Proxy;
using UnresolvedReason = proxy_view::ProxyMemberUnresolvedReason;

// A provider's node, for a name that several may have.
struct Candidate {
    Text provider;
    Text record_id;
    Text type;
};

// Everything that has one name.
struct Known {
    bool is_group = false;
    std::optional<Text> core_node;  // its id
    // In the order of the providers' names, and within a provider in the order of its list.
    std::vector<Candidate> candidates;
};

ProxyCapabilities capabilities_of(Proxy const& proxy) {
    return {.udp = proxy.udp, .xudp = proxy.xudp, .tfo = proxy.tfo, .mptcp = proxy.mptcp, .smux = proxy.smux};
}

ProxyNodeView build_node_view(Proxy const& proxy, Text record_id, Text name, ProxyNodeSource source) {
    return {.record_id = std::move(record_id),
            .name = std::move(name),
            .proxy_type = proxy.type.text(),
            .history = proxy.history,
            .id = proxy.id,
            .hidden = proxy.hidden,
            .icon = proxy.icon,
            .test_url = proxy.test_url,
            .capabilities = capabilities_of(proxy),
            .source = std::move(source)};
}

// The providers that the core generates ("Compatible") only repeat a group's members.
std::optional<ProxyProviderVehicleType> shown_vehicle(corelink::ProxyProvider const& provider) {
    // A type that is none of these three gives nothing. add_providers() then skips the provider,
    // so its nodes get no records and are no candidates.
    auto vehicle = provider.vehicle_type.known();
    if (vehicle == corelink::VehicleType::HTTP) return ProxyProviderVehicleType::Http;
    if (vehicle == corelink::VehicleType::File) return ProxyProviderVehicleType::File;
    if (vehicle == corelink::VehicleType::Inline) return ProxyProviderVehicleType::Inline;
    return std::nullopt;
}

std::optional<ProxySubscriptionInfo> subscription_of(corelink::ProxyProvider const& provider) {
    auto const& info = provider.subscription_info;
    if (!info) return std::nullopt;
    return ProxySubscriptionInfo{info->upload, info->download, info->total, info->expire};
}

// Finds the nodes that a group can have meant by a name.
class CandidateSelection {
public:
    explicit CandidateSelection(ConfiguredGroup const& group) {
        // A provider named twice keeps its first place, as insert() doesn't overwrite: B, A, B
        // gives B 0 and A 1.
        for (auto const& provider : group.uses) places_.insert({provider, places_.size()});
        for (auto const& type : group.exclude_types) excluded_[ascii_lower(type)] = true;
    }
    // In the order in which the group lists them.
    std::vector<Candidate> select(std::vector<Candidate> const& all) const {
        std::vector<Candidate> usable;
        // A group without `uses` has no places, so nothing is usable for it.
        std::ranges::copy_if(all, std::back_inserter(usable), [&](Candidate const& one) {
            return places_.contains(one.provider) && !excluded_.contains(ascii_lower(one.type));
        });
        // Stable, so that nodes of one provider keep their order. at() finds every place because
        // the filter above has dropped all other providers.
        std::ranges::stable_sort(usable, {}, [&](Candidate const& one) { return places_.at(one.provider); });
        return usable;
    }

private:
    std::map<Text, std::size_t> places_;  // of its providers
    NameMap<bool> excluded_;              // a set
};

// Holds a reference to the configuration and pointers into `proxies`, so both must outlive it.
class ViewBuilder {
public:
    ViewBuilder(corelink::Proxies const& proxies, corelink::ProxyProviders const* providers,
                ConfiguredGroups const& configured)
        : has_providers_(providers), configured_(configured) {
        view_.provider_state =
            providers ? ProxyViewProviderState::Ready : ProxyViewProviderState::Unavailable;
        // The order matters: members are resolved while the groups are built, so `known_` must be
        // complete by then.
        add_core_nodes(proxies);
        if (providers) add_providers(*providers);
        add_groups();
    }
    // Moves the view out, so it can be called once.
    ProxyViewV1 take() { return std::move(view_); }

private:
    void add_core_nodes(corelink::Proxies const& proxies) {
        // Sorted by name, so that the ids don't depend on the order in which the core lists its
        // proxies. A proxy with a member list, even an empty one, is a group.
        std::map<Text, Proxy const*> nodes;
        // The core lists its providers' nodes too, but of several with one name only one, another each time.
        for (auto const& [name, proxy] : proxies.proxies)
            if (proxy.provider_name.empty()) (proxy.all ? groups_ : nodes)[name] = &proxy;
        for (auto const& [name, group] : groups_) known_[name].is_group = true;

        for (auto const& [name, proxy] : nodes) {
            // So far `records` holds nothing but these nodes, so its size counts them: c:0, c:1
            // and so on.
            Text id = fmt::format("c:{}", view_.records.size());
            known_[name].core_node = id;
            view_.records.emplace(id, build_node_view(*proxy, id, name, proxy_view::Core{name}));
            if (name != "DIRECT" && name != "REJECT") view_.standalone.push_back(id);
        }
        // Each is put at the very front, so DIRECT, which comes last here, ends up before REJECT.
        for (auto name : {"REJECT", "DIRECT"})
            if (auto const* known = known_.find(name); known && known->core_node)
                view_.standalone.insert(view_.standalone.begin(), *known->core_node);
        // Stays empty if DIRECT is a group, which has no node id.
        if (auto const* known = known_.find("DIRECT")) view_.direct = known->core_node;
    }

    void add_providers(corelink::ProxyProviders const& providers) {
        std::map<Text, corelink::ProxyProvider const*> by_name;
        for (auto const& [name, provider] : providers.providers)
            if (shown_vehicle(provider)) by_name[name] = &provider;
        for (auto const& [name, provider] : by_name) add_provider(name, *provider);
    }

    void add_provider(Text const& name, corelink::ProxyProvider const& provider) {
        // The vehicle type can be dereferenced because add_providers() passes on just those
        // providers that have one to show.
        ProxyProviderView view{.name = name,
                               .vehicle_type = *shown_vehicle(provider),
                               .updated_at = provider.updated_at,
                               .subscription_info = subscription_of(provider)};
        for (auto const& proxy : provider.proxies) {
            // The provider joins the view after this loop, so the size is its own index: the first
            // node of the second provider is p:1:0. Nodes that share a name within a provider
            // still get different ids.
            Text id = fmt::format("p:{}:{}", view_.providers.size(), view.proxy_record_ids.size());
            known_[proxy.name].candidates.push_back({name, id, proxy.type.text()});
            view_.records.emplace(
                id, build_node_view(proxy, id, proxy.name, proxy_view::Provider{name, proxy.name}));
            view.proxy_record_ids.push_back(std::move(id));
        }
        view_.providers.push_back(std::move(view));
    }

    // First those that the configuration names, then all others by name.
    void add_groups() {
        // Each group is taken out of this copy once it is placed, so a name configured twice
        // doesn't show it twice. GLOBAL goes first and thus stays out of the list.
        auto left = groups_;
        if (auto global = left.extract("GLOBAL")) view_.global = build_group_view("GLOBAL", *global.mapped());
        for (auto const& name : configured_.names)
            if (auto group = left.extract(name))
                view_.groups.push_back(build_group_view(name, *group.mapped()));
        // Must be decided before the remaining groups are added: it tells whether the
        // configuration named at least one group that the core has.
        view_.order_source =
            view_.groups.empty() ? ProxyViewOrderSource::Fallback : ProxyViewOrderSource::Runtime;
        for (auto const& [name, group] : left) view_.groups.push_back(build_group_view(name, *group));
    }

    // `group` must have a member list, which holds for everything in `groups_`.
    ProxyGroupView build_group_view(Text const& name, Proxy const& group) const {
        ProxyGroupView view{.name = name,
                            .proxy_type = group.type.text(),
                            .now = group.now,
                            .fixed = group.fixed,
                            .hidden = group.hidden,
                            .icon = group.icon,
                            .test_url = group.test_url,
                            .history = group.history,
                            .capabilities = capabilities_of(group)};
        view.members.reserve(group.all->size());
        // A group that isn't configured is treated as one without providers, so its names with
        // several candidates stay ambiguous.
        auto const configured = configured_.entries.find(name);
        CandidateSelection const selection(configured == configured_.entries.end() ? ConfiguredGroup()
                                                                                   : configured->second);
        // Made anew for each group, so that each starts again with its first candidate.
        NameMap<Shared> shared;
        for (auto const& member : *group.all) view.members.push_back(resolve(selection, member, shared));
        return view;
    }

    // The nodes of one name in one group, which lists the name once for each of them.
    struct Shared {
        std::vector<Candidate> candidates;
        // The candidate for the name's next occurrence.
        std::size_t next = 0;
    };

    // Tries the meanings in a fixed order: a group, the core's own node, then the providers'
    // nodes. A core node therefore hides provider nodes of the same name.
    ProxyMemberRef resolve(CandidateSelection const& selection, Text const& name,
                           NameMap<Shared>& shared) const {
        auto const* known = known_.find(name);
        if (known && known->is_group) return proxy_view::Group{name};
        if (known && known->core_node) return proxy_view::Node{name, *known->core_node};
        // Comes before the check for an unknown name, since without the providers nobody can tell
        // whether the node is missing.
        if (!has_providers_) return proxy_view::Unresolved{name, UnresolvedReason::ProviderUnavailable};
        if (!known) return proxy_view::Unresolved{name, UnresolvedReason::Missing};
        // A single candidate is taken without asking the group's configuration, even if that
        // doesn't name its provider.
        if (known->candidates.size() == 1) return proxy_view::Node{name, known->candidates[0].record_id};

        // The selection is made at the name's first occurrence and kept for the later ones.
        if (!shared.contains(name)) shared[name].candidates = selection.select(known->candidates);
        auto& [candidates, next] = shared[name];
        if (candidates.empty()) return proxy_view::Unresolved{name, UnresolvedReason::Ambiguous};
        // Occurrences take the candidates in turn, and any beyond their number get the first. With
        // candidates from B and A, three occurrences give B, A, B; a fourth gives B again.
        auto const& chosen = next < candidates.size() ? candidates[next++] : candidates[0];
        return proxy_view::Node{name, chosen.record_id};
    }

    // Whether the core told its providers at all; an empty list counts as told.
    bool const has_providers_;
    ConfiguredGroups const& configured_;
    std::map<Text, Proxy const*> groups_;  // the core's, "GLOBAL" too
    NameMap<Known> known_;
    ProxyViewV1 view_{};
};

}  // namespace

ProxyViewV1 build_proxy_view(corelink::Proxies const& proxies, corelink::ProxyProviders const* providers,
                             ConfiguredGroups const& configured) {
    return ViewBuilder(proxies, providers, configured).take();
}

}  // namespace tolmo
