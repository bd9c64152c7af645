/*
 * Boils the core's nodes, groups and rules down to short hashes that a page can compare. One comes
 * from the committed configuration, the other from the groups that the running core reports.
 */
#include "feat/core_lists.h"

#include "brask-tolmo-config-render/rule.h"
#include "data/hash.h"

namespace tolmo {

ListsRevision get_lists_revision(Config& config, Wait const&) {
    constexpr std::string_view sections[] = {"proxies", "proxy-groups",   "proxy-providers",
                                             "rules",   "rule-providers", "sub-rules"};
    auto const runtime = config.runtime.data();
    // Stays 0 without a configuration, so the revision is then "0".
    std::size_t hash = 0;
    if (runtime->config)
        for (auto section : sections) hash = mix(hash ^ (*runtime->config)[section].hash(), hash_seed);
    return {config.profiles.data()->current, fmt::format("{:x}", hash),
            runtime->config ? target_of_match((*runtime->config)["rules"]) : std::nullopt};
}

Result<GroupChoices> get_group_choices(corelink::Mihomo& core, Wait const& wait) {
    GroupChoices choices;
    std::size_t sum = 0;  // the core tells its groups in any order
    for (auto& group : TRY(core.get_groups(wait)).proxies) {
        // Covers name, type and members in their order, but not `now`: choosing another member
        // leaves the revision as it is.
        auto hash = mix(hash_of(group.name) ^ hash_of(group.type.text()), hash_seed);
        for (auto const& member : group.all.value_or(std::vector<Text>()))
            hash = mix(hash ^ hash_of(member), hash_seed);
        // A sum is the same in any order, and unsigned overflow just wraps.
        sum += hash;
        auto const tested = group.history.empty() ? std::nullopt : std::optional(group.history.back());
        choices.groups.push_back(
            {std::move(group.name), std::move(group.now), std::move(group.fixed), group.udp, tested});
    }
    choices.revision = fmt::format("{:x}", sum);
    return choices;
}

}  // namespace tolmo
