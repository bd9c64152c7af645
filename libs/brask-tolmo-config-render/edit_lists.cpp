#include "brask-tolmo-config-render/edit_lists.h"

#include <algorithm>
#include <unordered_set>

#include "base/ascii_lower.h"
#include "brask-tolmo-config-render/core_name.h"
#include "brask-tolmo-config-render/proxies.h"
#include "data/content.h"
#include "data/name_map.h"
#include "data/record.h"
#include "data/yaml.h"

namespace tolmo {

namespace {

using Names = std::unordered_set<std::string_view>;

// Any of the lists may be missing or null.
struct WrittenEdits {
    std::optional<std::vector<Value>> prepend, append;
    std::optional<std::vector<std::string>> remove;

    static constexpr Rules rules{.all_defaulted = true};
    static constexpr auto fields = std::array{
        field<&WrittenEdits::prepend>("prepend"),
        field<&WrittenEdits::append>("append"),
        field<&WrittenEdits::remove>("delete"),
    };
};

bool is_select_group(Mapping const& group) {
    auto* type = group["type"].untagged().text();
    if (!type) return false;
    auto lower = ascii_lower(*type);
    return lower == "select" || lower == "selector";
}

// A text is its own name, as are rules; a mapping has it under "name".
std::optional<Text> item_name(Value const& item) { return core_name(item.mapping() ? item["name"] : item); }

std::vector<Text> added_proxy_names(SeqMap const& edits) {
    std::vector<Text> names;
    for (auto* items : {&edits.prepend, &edits.append})
        for (auto const& item : *items)
            if (auto const name = item_name(item)) names.push_back(*name);
    return names;
}

// The new names first, then the old members; every name once.
List with_added_names(std::vector<Text> const& added, List const& members) {
    std::unordered_set<Text> placed;
    std::vector<Value> result;
    for (auto const& name : added)
        if (placed.insert(name).second) result.emplace_back(name);
    for (auto const& member : members)
        if (!member.text() || placed.insert(*member.text()).second) result.push_back(member);
    return List(std::move(result));
}

bool takes_all_nodes(Mapping const& group) {
    return has_any(group["include-all"]) || has_any(group["include-all-proxies"]);
}

using Items = NameMap<Mapping const*>;  // nodes and groups

// What `dialer` may lead through, also by another choice.
NameMap<bool> ways_through(Value const& dialer, Items const& items, List const& nodes) {
    NameMap<bool> ways;
    std::vector<Text> open;
    auto const follow = [&](Value const& next) {
        if (auto const name = core_name(next.untagged())) open.push_back(*name);
    };
    bool leads_through_all = false;
    for (follow(dialer); !open.empty();) {
        auto const name = std::move(open.back());
        open.pop_back();
        auto const* known = items.find(name);
        if (!known || ways.contains(name)) continue;
        ways[name] = true;
        auto const& item = **known;
        follow(item["dialer-proxy"]);
        for (auto const& member : list_in(item["proxies"])) follow(member);
        if (leads_through_all || !takes_all_nodes(item)) continue;
        leads_through_all = true;
        for (auto const& node : nodes) follow(node.untagged()["dialer-proxy"]);
    }
    return ways;
}

// The groups that each added node may be dialled through, by the node's name. As a member of one, it could be dialled through
// itself, and the core would end.
NameMap<NameMap<bool>> ways_to_added(SeqMap const& edits, List const& nodes, List const& groups) {
    NameMap<NameMap<bool>> ways;
    Items items;
    for (auto const* added : {&edits.prepend, &edits.append})
        for (auto const& node : *added) {
            auto const name = core_name_of(node);
            auto const& dialer = node.untagged()["dialer-proxy"];
            if (!name || dialer.untagged().is_null()) continue;
            if (items.empty())
                for (auto const* list : {&nodes, &groups})
                    for (auto const& item : *list)
                        if (auto const known = core_name_of(item)) items[*known] = item.untagged().mapping();
            ways[*name] = ways_through(dialer, items, nodes);
        }
    return ways;
}

// Adds a node to those that a group of all nodes leaves out.
void exclude_node(Mapping& group, Text const& name) {
    std::string filter(text_in(group["exclude-filter"]));
    filter += filter.empty() ? "^" : "`^";  // which separates several
    for (char const c : name.view()) {
        if (std::string_view(R"(\.+*?()|[]{}^$)").contains(c)) filter += '\\';
        filter += c == '`' ? '.' : c;
    }
    group.set("exclude-filter", filter + '$');
}

bool connects_directly(Value const& node) { return node.untagged()["type"].untagged() == "direct"; }

void update_groups(List& groups, List const& nodes, SeqMap const& edits, Names const& removed) {
    auto added = added_proxy_names(edits);
    auto const ways = ways_to_added(edits, nodes, groups);
    auto const& first_added = edits.prepend.empty() ? edits.append : edits.prepend;
    bool const begins_directly = !first_added.empty() && connects_directly(first_added[0]);
    bool const adds_direct = std::ranges::any_of(edits.prepend, connects_directly) ||
                             std::ranges::any_of(edits.append, connects_directly);
    for (auto& item : groups.edit()) {
        auto* group = item.mapping();
        if (!group) continue;
        auto const name = core_name_of(item).value_or("");
        for (auto const& [node, way] : ways) {
            if (!way.contains(name)) continue;
            if (takes_all_nodes(*group)) exclude_node(*group, node);
            if (is_select_group(*group)) std::erase(added, node);
        }
        bool const chooses_among_all =
            takes_all_nodes(*group) && !is_select_group(*group) && (*group)["filter"].is_null();
        auto const first = first_member(*group);
        // In a group of all nodes, it would come before those of lists, and be the fastest of all.
        bool const takes_all =
            first.is_null() && has_any((*group)["include-all"]) && (*group)["filter"].is_null();
        if (((begins_directly && takes_all) || (adds_direct && chooses_among_all)) &&
            (*group)["exclude-type"].is_null())
            group->set("exclude-type", "direct");
        auto proxies = group->remove("proxies");
        auto* members = proxies ? proxies->list() : nullptr;
        if (members && !removed.empty())
            std::erase_if(members->edit(), [&](Value const& member) {
                auto const name = core_name(member);
                return name && removed.contains(*name);
            });
        // All nodes, or those of lists: there is no first one that could stay the default.
        bool const names_none = first.is_null() && has_unnamed_members(item);
        if (!added.empty() && is_select_group(*group) && !(begins_directly && names_none)) {
            // All that goes through the group would connect directly.
            if (begins_directly && members && !members->empty() && (*group)["default-selected"].is_null())
                group->set("default-selected", (*members)[0]);
            proxies = with_added_names(added, members ? *members : List());
            added.clear();
        }
        if (proxies) group->set("proxies", *std::move(proxies));
        keep_lost_default(*group, first);
    }
}

}  // namespace

Result<SeqMap> read_seq_map(std::string_view yaml) {
    auto written = TRY(read_yaml<WrittenEdits>(yaml));
    SeqMap edits{.remove = std::move(written.remove).value_or(std::vector<std::string>())};
    // A record holds its free values in their JSON form, so those are taken from the document itself.
    auto const document = TRY(apply_merge_keys(TRY(read_core_yaml(yaml))));
    auto take = [&](std::vector<Value>& entries, std::string_view key) {
        if (auto const* list = document[key].list()) entries.assign(list->begin(), list->end());
    };
    take(edits.prepend, "prepend");
    take(edits.append, "append");
    return edits;
}

void apply_seq_map(Mapping& config, SeqMap const& edits, std::string_view key) {
    Names removed(edits.remove.begin(), edits.remove.end());
    auto existing = config.remove(key);
    auto list = existing && existing->list() ? std::move(*existing->list()) : List();
    existing.reset();
    // A list that nothing changes stays shared with the profile's file.
    if (!removed.empty())
        std::erase_if(list.edit(), [&](Value const& item) {
            auto const name = item_name(item);
            return name && removed.contains(*name);
        });
    if (!edits.prepend.empty()) {
        auto& items = list.edit();
        items.insert(items.begin(), edits.prepend.begin(), edits.prepend.end());
    }
    if (!edits.append.empty()) {
        auto& items = list.edit();
        items.insert(items.end(), edits.append.begin(), edits.append.end());
    }
    config.set(key, std::move(list));

    if (key != "proxies") return;
    auto groups = config.remove("proxy-groups");
    if (!groups) return;
    if (groups->list()) update_groups(*groups->list(), list_in(config["proxies"]), edits, removed);
    config.set("proxy-groups", *std::move(groups));
}

}  // namespace tolmo
