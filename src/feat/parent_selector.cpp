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
                          std::string_view group) {
    NameMap<bool> visited;
    for (auto const& [target, _] : targets)
        for (auto const* next = proxies.find(target); next && !visited.contains(next->name);
             next = proxies.find(next->now.value_or(next->dialer_proxy))) {
            if (next->name == group) return true;
            visited[next->name] = true;
        }
    return false;
}

}  // namespace tolmo
