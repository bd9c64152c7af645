/*
 * Reads and rewrites the "dialer-proxy" links between proxies. One function walks the links from
 * an exit node back to the first hop, one vets a wanted chain, and one writes it into the
 * runtime's configuration. Writing works on a copy of the list that is stored only after every
 * name was found.
 */
#include "config/proxy_chain.h"

#include <algorithm>

#include "data/json.h"

namespace tolmo {

namespace {

Value const* entry_of(Value const& proxy, std::string_view key) {
    return proxy.mapping() ? proxy.mapping()->find(key) : nullptr;
}

// A name that isn't text matches any proxy whose name isn't text either, so a link to 5 accepts
// {name: 6}. find_named compares exactly instead.
bool has_name(Value const& proxy, Value const& name) {
    auto* own = entry_of(proxy, "name");
    if (!own) return false;
    return name.text() ? own->untagged() == name : !own->untagged().text();
}

auto find_named(auto&& proxies, Value const& name) {
    return std::ranges::find_if(proxies, [&](Value const& proxy) {
        auto const* own = entry_of(proxy.untagged(), "name");
        return own && *own == name;
    });
}

std::string text_of_name(Value const& name) { return name.text() ? name.text()->str() : write_json(name); }

}  // namespace

List proxy_chain_to(List const& proxies, std::string_view exit_node) {
    std::vector<Value> chain;
    Value name = exit_node;
    // With linked set, proxies without a dialer are passed over, so of two proxies named B the one
    // that leads further is followed.
    auto find = [&](bool linked) {
        return std::ranges::find_if(proxies, [&](Value const& proxy) {
            return has_name(proxy, name) && (!linked || entry_of(proxy, "dialer-proxy"));
        });
    };
    for (auto link = find(true); link != proxies.end(); link = find(true)) {
        if (std::ranges::count(chain, *link)) break;  // they go in a circle
        chain.push_back(*link);
        name = (*link)["dialer-proxy"].untagged();
    }
    // The walk ended at a name that no linked proxy has. For C through B through A the chain holds
    // C and B here, and the unlinked A is added as the first hop. An empty chain stays empty.
    auto first = find(false);
    if (!chain.empty() && first != proxies.end() && !std::ranges::count(chain, *first))
        chain.push_back(*first);
    std::ranges::reverse(chain);
    return List(std::move(chain));
}

Result<> check_proxy_chain(Mapping const& config, List const& names) {
    for (auto const& name : names) {
        if (std::ranges::count(names, name) > 1) return fail("{} is in the chain twice", text_of_name(name));
        auto const* proxies = config["proxies"].list();
        if (!proxies || find_named(*proxies, name) == proxies->end())
            return fail("{} can't be part of a chain, since it isn't among the configuration's own proxies",
                        text_of_name(name));
    }
    return {};
}

void link_proxy_chain(IRuntime& runtime) {
    if (!runtime.chain) return;
    auto* const proxies = runtime.config ? runtime.config->edit("proxies") : nullptr;
    auto linked = proxies && proxies->list() ? *proxies->list() : List();
    auto& all = linked.edit();
    Value const* dialer = nullptr;
    for (auto const& name : runtime.chain->names) {
        auto const proxy = find_named(all, name);
        if (proxy == all.end()) {
            // Returning here drops the edited copy, so the profile's own links stay as they were.
            runtime.chain->missing = text_of_name(name);
            return;
        }
        auto& entries = *proxy->edit_untagged().mapping();
        // The first hop loses its old link as well, since it has to be dialled directly.
        entries.remove("dialer-proxy");
        if (dialer) entries.set("dialer-proxy", *dialer);
        dialer = &name;
    }
    runtime.chain->missing.reset();
    *proxies = std::move(linked);
}

}  // namespace tolmo
