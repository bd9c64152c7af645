#include "config/proxy_chain.h"

#include <algorithm>

#include "data/json.h"

namespace tolmo {

namespace {

Value const* entry_of(Value const& proxy, std::string_view key) {
    return proxy.mapping() ? proxy.mapping()->find(key) : nullptr;
}

bool has_name(Value const& proxy, Value const& name) {
    auto* own = entry_of(proxy, "name");
    if (!own) return false;
    return name.text() ? own->untagged() == name : !own->untagged().text();
}

}  // namespace

List proxy_chain_to(List const& proxies, std::string_view exit_node) {
    std::vector<Value> chain;
    Value name = exit_node;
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
    auto first = find(false);
    if (!chain.empty() && first != proxies.end() && !std::ranges::count(chain, *first))
        chain.push_back(*first);
    std::ranges::reverse(chain);
    return List(std::move(chain));
}

Result<> set_proxy_chain(IRuntime& runtime, Value const& chain) {
    auto* proxies = runtime.config ? runtime.config->edit("proxies") : nullptr;
    if (!proxies || !proxies->list()) return {};
    if (runtime.chain) *proxies = runtime.chain->proxies_before;
    runtime.chain.reset();
    if (!chain.list() || chain.list()->empty()) return {};

    runtime.chain = ProxyChain{*chain.list(), *proxies->list()};
    auto& all = proxies->list()->edit();
    Value const* dialer = nullptr;
    for (auto const& name : *chain.list()) {
        auto proxy = std::ranges::find_if(all, [&](Value const& item) {
            auto* own = entry_of(item.untagged(), "name");
            return own && *own == name;
        });
        if (proxy == all.end())
            return fail("{} can't be part of a chain, since it isn't among the configuration's own proxies",
                        name.text() ? name.text()->view() : write_json(name));
        if (dialer) proxy->edit_untagged().mapping()->set("dialer-proxy", *dialer);
        dialer = &name;
    }
    return {};
}

}  // namespace tolmo
