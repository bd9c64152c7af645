#include "config/proxy_chain.h"

#include <algorithm>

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

void set_proxy_chain(List& proxies, Value const& chain) {
    auto& all = proxies.edit();
    for (auto& proxy : all)
        if (entry_of(proxy.untagged(), "dialer-proxy"))
            proxy.edit_untagged().mapping()->remove("dialer-proxy");
    if (!chain.list()) return;

    Value const* dialer = nullptr;
    for (auto const& name : *chain.list()) {
        auto proxy = std::ranges::find_if(all, [&](Value const& item) {
            auto* own = entry_of(item.untagged(), "name");
            return own && *own == name;
        });
        if (dialer && proxy != all.end() && proxy->mapping()) proxy->mapping()->set("dialer-proxy", *dialer);
        dialer = &name;
    }
}

}  // namespace tolmo
