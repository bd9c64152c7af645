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

// The groups through which each added node is dialled while nothing is chosen, by its name. As a member of them, it would be
// dialled through itself, and the core would end.
using WaysToNodes = NameMap<NameMap<bool>>;

WaysToNodes ways_to_added(SeqMap const& edits, List const& nodes, List const& groups) {
    WaysToNodes ways;
    NameMap<Mapping const*> items;
    for (auto const* added : {&edits.prepend, &edits.append})
        for (auto const& node : *added) {
            auto const name = core_name_of(node);
            auto next = core_name(node.untagged()["dialer-proxy"].untagged());
            if (!name || !next) continue;
            if (items.empty())
                for (auto const* list : {&nodes, &groups})
                    for (auto const& item : *list)
                        if (auto const known = core_name_of(item)) items[*known] = item.untagged().mapping();
            auto& way = ways[*name];
            while (next && !way.contains(*next)) {
                way[*next] = true;
                auto const* item = items.find(*next);
                if (!item) break;
                auto const& before = (**item)["dialer-proxy"];  // of a node; a group has members
                next = core_name((before.is_null() ? first_member(**item) : before).untagged());
            }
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

// `begins_directly`: the first of the added nodes connects directly; `adds_direct`: any of them does.
void update_groups(List& groups, std::vector<Text> added, WaysToNodes const& ways, bool begins_directly,
                   bool adds_direct, Names const& removed) {
    for (auto& item : groups.edit()) {
        auto* group = item.mapping();
        if (!group) continue;
        auto const name = core_name_of(item).value_or("");
        bool const has_all = has_any((*group)["include-all"]) || has_any((*group)["include-all-proxies"]);
        bool const chooses_among_all = has_all && !is_select_group(*group) && (*group)["filter"].is_null();
        for (auto const& [node, way] : ways) {
            bool const is_on_way = way.contains(name);
            // By a choice in the first group, the way of a node may lead through the others, too.
            if (has_all && (is_on_way || (chooses_among_all && way.size() > 1))) exclude_node(*group, node);
            if (is_on_way && is_select_group(*group)) std::erase(added, node);
        }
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
    auto const& first = edits.prepend.empty() ? edits.append : edits.prepend;
    bool const begins_directly = !first.empty() && connects_directly(first[0]);
    bool const adds_direct = std::ranges::any_of(edits.prepend, connects_directly) ||
                             std::ranges::any_of(edits.append, connects_directly);
    if (groups->list()) {
        auto const ways = ways_to_added(edits, list_in(config["proxies"]), *groups->list());
        update_groups(*groups->list(), added_proxy_names(edits), ways, begins_directly, adds_direct, removed);
    }
    config.set("proxy-groups", *std::move(groups));
}

}  // namespace tolmo
