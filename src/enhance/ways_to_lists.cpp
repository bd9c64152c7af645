#include "enhance/ways_to_lists.h"

#include <set>

#include "brask-tolmo-config-render/core_name.h"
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

std::string_view site_of(std::string_view address) {
    auto const host = address.find("://") + 3;
    return address.substr(0, address.find_first_of("/?#", host));
}

// Groups that use a node, then "DIRECT". Several, since some may have only dead ones. The rules don't tell it: the last one may
// connect directly by the user's choice, while the lists' site has one of its own.
List possible_ways(Mapping const& config, ChosenNode const& chosen_node) {
    constexpr std::size_t most_groups = 8;  // each is tested
    Targets const targets(config);
    List ways;
    for (auto const& group : list_in(config["proxy-groups"]))
        if (auto const name = core_name_of(group); ways.size() < most_groups && name && *name != "GLOBAL" &&
                                                   targets.begins_with_node(*name, chosen_node))
            ways.append(*name);
    ways.append("DIRECT");
    return ways;
}

// Tests only while the core asks for the list. That asks again after 5 seconds, and knows by then if the nodes are dead.
Mapping make_way(Text const& name, List const& ways, std::string_view address) {
    return {{"name", name},    {"type", "fallback"},      {"hidden", true},
            {"proxies", ways}, {"url", site_of(address)}, {"interval", 2},
            {"timeout", 2500}};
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
            if (ways.size() == 1) return;  // no group uses a node
            // No other group has this name. Two lists can have one address.
            Text const way(text_in(list["path"]));
            if (names.insert(way).second) groups.append(make_way(way, ways, text_in(list["url"])));
            list.set("proxy", way);
            lists.set(name, std::move(list));
        }
        if (!lists.empty()) config.set(section, std::move(lists));
    }
    if (!names.empty()) config.set("proxy-groups", std::move(groups));
}

}  // namespace tolmo
