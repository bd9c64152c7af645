#include "enhance/ways_to_lists.h"

#include <algorithm>
#include <set>

#include "brask-tolmo-config-render/core_name.h"
#include "brask-tolmo-config-render/rule.h"
#include "brask-tolmo-config-render/targets.h"
#include "data/content.h"
#include "utils/dirs.h"

namespace tolmo {

namespace {

bool is_awaited(Mapping const& list, std::filesystem::path const& home) {
    std::error_code missing;
    return list["type"].untagged() == "http" && list["proxy"].is_null() &&
           last_write_time(home / text_in(list["path"]), missing) == time_of_stand_in && !missing;
}

// The next one for each connection: "DIRECT", "DIRECT", "Main", "Main", "DIRECT", "DIRECT", "Auto", "Auto". Twice, since an
// address can lead to another one. The first would go out directly in any case: the groups have no nodes yet. None if no group
// uses a node.
List possible_ways(Mapping const& config, ChosenNode const& chosen_node) {
    constexpr std::size_t most_ways = 32;
    Targets const targets(config);
    List ways;
    auto const add = [&](std::optional<Text> const& target) {
        if (!target || *target == "GLOBAL" || ways.size() == most_ways ||
            std::ranges::count(ways, Value(*target)) > 0 || !targets.begins_with_node(*target, chosen_node))
            return;
        for (auto const& way : {Text("DIRECT"), Text("DIRECT"), *target, *target}) ways.append(way);
    };
    add(target_of_match(config["rules"]));
    for (auto const& group : list_in(config["proxy-groups"])) add(core_name_of(group));
    return ways;
}

}  // namespace

void add_ways_to_awaited_lists(Mapping& config, ChosenNode const& chosen_node) {
    auto const home = core_home_dir();
    if (!home) return;
    auto groups = list_in(config["proxy-groups"]);
    List ways;
    std::set<Text> names;
    for (auto const section : {"proxy-providers", "rule-providers"}) {
        auto lists = mapping_in(config[section]);
        for (auto const& [name, value] : mapping_in(config[section])) {
            auto list = mapping_in(value);
            if (!is_awaited(list, *home)) continue;
            if (ways.empty()) ways = possible_ways(config, chosen_node);
            if (ways.empty()) return;
            // No other group has this name. Two lists can have one address.
            Text const way(text_in(list["path"]));
            if (names.insert(way).second)
                groups.append(Mapping{{"name", way},
                                      {"type", "load-balance"},
                                      {"strategy", "round-robin"},
                                      {"hidden", true},
                                      {"url", " "},  // no tests: they would come too early
                                      {"proxies", ways}});
            list.set("proxy", way);
            lists.set(name, std::move(list));
        }
        if (!lists.empty()) config.set(section, std::move(lists));
    }
    if (!names.empty()) config.set("proxy-groups", std::move(groups));
}

}  // namespace tolmo
