#include "feat/parent_selector.h"

#include <algorithm>
#include <set>

#include "data/name_map.h"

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

bool find_group_selection(std::vector<corelink::Proxy> const& groups, corelink::Rules const& rules,
                          std::string_view target) {
    NameMap<corelink::Proxy const*> by_name;
    for (auto const& group : groups) by_name[group.name] = &group;
    std::set<std::string_view> visited;
    for (auto const& rule : rules.list) {
        auto const* next = by_name.find(rule.proxy);
        while (next && visited.insert((*next)->name).second) {
            auto const& group = **next;
            if (group.name == target) return true;
            next = group.now ? by_name.find(*group.now) : nullptr;
        }
    }
    return false;
}

}  // namespace tolmo
