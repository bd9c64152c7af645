#include "brask-tolmo-config-render/selector_node.h"

#include <algorithm>

#include "brask-tolmo-config-render/core_name.h"
#include "data/core_boolean.h"
#include "data/name_map.h"

namespace tolmo {

Text node_of_selector(SelectorMembers const& members, std::optional<Text> const& chosen,
                      std::optional<Text> const& preset) {
    for (auto const* node : {&chosen, &preset})
        if (*node && !(*node)->empty() &&
            (members.more_may_come || std::ranges::count(members.names, **node) > 0))
            return **node;
    return members.names.empty() ? Text() : members.names.front();
}

Text default_of_global(std::vector<Text> const& members, Mapping const& config) {
    NameMap<bool> is_member;  // there can be thousands of groups
    for (auto const& name : members) is_member[name] = true;
    auto const* groups = config["proxy-groups"].untagged().list();
    for (auto const& group : groups ? *groups : List())
        if (auto const name = core_name(group.untagged()["name"].untagged());
            name && *name != "GLOBAL" && is_member.contains(*name) &&
            !core_boolean(group.untagged()["hidden"].untagged()).value_or(false))
            return *name;
    auto const is_node = [](Text const& name) { return name != "DIRECT" && name != "REJECT"; };
    auto const node = std::ranges::find_if(members, is_node);
    return node == members.end() ? members.front() : *node;
}

}  // namespace tolmo
