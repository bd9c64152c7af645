// Short answers that tell whether what the page knows of the core's nodes and rules still holds. With 10,000 nodes
// and 50,000 rules the lists themselves have 20 MB.
//
//     get_lists_revision(config, wait)                       {"profile":"L1","revision":"5f0c…","rest":"Main"}
//     TRY(get_group_choices(core, wait))                     {"revision":"91ab…","groups":[{"name":"Auto","now":"HK 01"}]}
#pragma once

#include "config/config.h"
#include "corelink/mihomo.h"

namespace tolmo {

struct ListsRevision {
    std::optional<Text> profile;
    // Another one after any change of the nodes, groups, rules or providers in the configuration.
    Text revision;
    std::optional<Text> rest;  // the group or node that takes whatever no other rule does

    static constexpr auto fields =
        std::array{field<&ListsRevision::profile>(), field<&ListsRevision::revision>(),
                   field<&ListsRevision::rest>().omitted()};
};
ListsRevision get_lists_revision(Config& config, Wait const& wait);

struct GroupChoice {
    Text name;
    std::optional<Text> now;    // the member that it uses
    std::optional<Text> fixed;  // the one that the user has fixed, in a group that else chooses by itself
    bool udp;                   // whether UDP goes through that member, or past the group
    std::optional<corelink::DelayHistory> tested;  // last, by another group that has it as a member

    static constexpr auto fields =
        std::array{field<&GroupChoice::name>(), field<&GroupChoice::now>().omitted(),
                   field<&GroupChoice::fixed>().omitted(), field<&GroupChoice::udp>(),
                   field<&GroupChoice::tested>().omitted()};
};
struct GroupChoices {
    Text revision;  // another one after any change of the groups' members, as when a provider was updated
    std::vector<GroupChoice> groups;

    static constexpr auto fields =
        std::array{field<&GroupChoices::revision>(), field<&GroupChoices::groups>()};
};
Result<GroupChoices> get_group_choices(corelink::Mihomo& core, Wait const& wait);

}  // namespace tolmo
