#include "feat/parent_selector.h"

#include <algorithm>

namespace tolmo {

static bool lists(Value const& selector, std::string_view group) {
    auto const* members = selector["proxies"].untagged().list();
    return members && std::ranges::any_of(*members, [&](Value const& member) {
               auto const* name = member.untagged().text();
               return name && *name == group;
           });
}

std::optional<Text> find_parent_selector(Value const& groups, std::string_view group) {
    auto const* all = groups.untagged().list();
    if (!all) return std::nullopt;
    for (auto const& item : *all) {
        auto const& selector = item.untagged();
        auto const* name = selector["name"].untagged().text();
        if (selector["type"].untagged() == "select" && lists(selector, group) && name && *name != "GLOBAL")
            return *name;
    }
    return std::nullopt;
}

bool find_group_selection(NameMap<corelink::Proxy> const& proxies, NameMap<bool> const& targets,
                          std::string_view group, Members members) {
    std::vector<Text> open;
    for (auto const& [target, _] : targets) open.push_back(target);
    NameMap<bool> visited;
    while (!open.empty()) {
        auto const name = std::move(open.back());
        open.pop_back();
        auto const* proxy = proxies.find(name);
        if (!proxy || visited.contains(name)) continue;
        if (name == group) return true;
        visited[name] = true;
        bool const may_use_any =
            members == Members::AlsoLater && proxy->type != corelink::ProxyType::Selector;
        if (proxy->all && (!proxy->now || may_use_any))  // or spreads the load over all
            open.insert(open.end(), proxy->all->begin(), proxy->all->end());
        else
            open.push_back(proxy->now.value_or(proxy->dialer_proxy));
    }
    return false;
}

}  // namespace tolmo
