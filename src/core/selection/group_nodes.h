// Which node each group of the core shall have: the one that the user has chosen in this profile, else the default.
//
//     GroupDefaults const defaults(config, chosen);    // of what the core runs with
//     for (auto const& group : groups.proxies)
//         if (auto const node = node_for(group, chosen, defaults)) …
#pragma once

#include <map>

#include "corelink/proxy.h"
#include "data/name_map.h"
#include "data/value.h"

namespace tolmo {

class GroupDefaults {
public:
    explicit GroupDefaults(Mapping config, std::map<Text, Text> chosen = {});
    std::optional<Text> of(corelink::Proxy const& group) const;
    std::optional<Text> named_for(std::string_view group) const;  // by the configuration

private:
    Mapping config_;
    std::map<Text, Text> chosen_;  // by the groups
    NameMap<Text> named_;
};

// An empty text if the group shall choose by itself, and nothing while its nodes are yet to be loaded.
std::optional<Text> node_for(corelink::Proxy const& group, std::optional<Text> const& chosen,
                             GroupDefaults const& defaults);

// To which node the groups lead now, for the one that stands in while geo data are missing (missing_geo_data.h): those in
// which the user has chosen come first, and what that group doesn't have is passed over, such as DIRECT.
std::optional<Text> node_for_stand_in(corelink::Proxy const& stand_in, corelink::Groups const& groups,
                                      std::map<Text, Text> const& chosen, Mapping const& config);

// What is chosen in a group now. Empty if it chooses by itself.
Text choice_in(corelink::Proxy const& group);

// Whether the group goes on with a node that its list no longer has. For 10 seconds, a URLTest group keeps what it has
// found, and before its first list comes that is a direct connection.
bool uses_former_node(corelink::Proxy const& group);

bool has_member(corelink::Proxy const& group, Text const& name);
corelink::Proxy const* find_group(corelink::Groups const& groups, Text const& name);

}  // namespace tolmo
