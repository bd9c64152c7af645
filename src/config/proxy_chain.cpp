#include "config/proxy_chain.h"

#include <algorithm>

namespace tolmo {

namespace {

bool has_name(Value const& proxy, Value const& name) {
    auto* own = proxy.mapping() ? proxy.mapping()->find("name") : nullptr;
    if (!own) return false;
    return name.text() ? own->untagged() == name : !own->untagged().text();
}

}  // namespace

List proxy_chain_to(List const& proxies, std::string_view exit_node) {
    std::vector<Value> chain;
    Value name = exit_node;
    auto find = [&](bool linked) {
        return std::ranges::find_if(proxies, [&](Value const& proxy) {
            return has_name(proxy, name) && (!linked || proxy.mapping()->contains("dialer-proxy"));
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

}  // namespace tolmo
