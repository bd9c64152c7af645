#include "brask-tolmo-config-render/edit_lists.h"

#include <algorithm>
#include <unordered_set>

#include "base/ascii_lower.h"
#include "base/replace_all.h"
#include "base/text_checks.h"
#include "base/white_space.h"
#include "brask-tolmo-config-render/core_name.h"
#include "brask-tolmo-config-render/proxies.h"
#include "brask-tolmo-config-render/rule.h"
#include "data/content.h"
#include "data/name_map.h"
#include "data/record.h"
#include "data/yaml.h"
#include "http/url.h"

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

// The names in front, then the old members, then the names at the end; every name once.
List with_added_names(std::vector<Text> const& in_front, List const& members,
                      std::vector<Text> const& at_end) {
    std::unordered_set<Text> placed;
    std::vector<Value> result;
    for (auto const& name : in_front)
        if (placed.insert(name).second) result.emplace_back(name);
    for (auto const& member : members)
        if (!member.text() || placed.insert(*member.text()).second) result.push_back(member);
    for (auto const& name : at_end)
        if (placed.insert(name).second) result.emplace_back(name);
    return List(std::move(result));
}

bool takes_all_nodes(Mapping const& group) {
    return has_any(group["include-all"]) || has_any(group["include-all-proxies"]);
}

// A node that the user adds.
struct AddedNode {
    Text name;
    bool connects_directly;
    // The groups that its "dialer-proxy" may use, now or by another choice. As a member of one, the node could be dialled
    // through itself, and the core would end.
    NameMap<bool> way;
};

// What nodes may be dialled through.
class Ways {
public:
    Ways(Mapping const& config, List const& groups, NameMap<bool> const& added) {
        for (auto const* list : {&list_in(config["proxies"]), &groups})
            for (auto const& item : *list)
                if (auto const name = core_name_of(item)) items_[*name] = item.untagged().mapping();
        // Groups of all nodes don't get the added ones if they are on the way of one.
        for (auto const& node : list_in(config["proxies"]))
            if (auto const name = core_name_of(node); name && !added.contains(*name))
                add(of_nodes_, node.untagged()["dialer-proxy"]);
        for (auto const& [_, provider] : mapping_in(config["proxy-providers"]))
            add(of_lists_, mapping_in(provider)["override"].untagged()["dialer-proxy"]);
    }

    NameMap<bool> through(Value const& dialer) const {
        NameMap<bool> way;
        std::vector<Text> open;
        add(open, dialer);
        auto of_nodes = of_nodes_, of_lists = of_lists_;
        while (!open.empty()) {
            auto const name = std::move(open.back());
            open.pop_back();
            auto const* known = items_.find(name);
            if (!known || way.contains(name)) continue;
            way[name] = true;
            auto const& item = **known;
            add(open, item["dialer-proxy"]);
            for (auto const& member : list_in(item["proxies"])) add(open, member);
            if (takes_all_nodes(item))
                std::ranges::move(std::exchange(of_nodes, {}), std::back_inserter(open));
            if (has_unnamed_members(item))
                std::ranges::move(std::exchange(of_lists, {}), std::back_inserter(open));
        }
        return way;
    }

private:
    static void add(std::vector<Text>& names, Value const& item) {
        if (auto name = core_name(item.untagged())) names.push_back(*std::move(name));
    }

    NameMap<Mapping const*> items_;          // nodes and groups
    std::vector<Text> of_nodes_, of_lists_;  // through what these are dialled
};

std::vector<AddedNode> added_nodes(SeqMap const& edits, Mapping const& config, List const& groups) {
    std::vector<Value const*> items;
    NameMap<bool> names;
    for (auto const* added : {&edits.prepend, &edits.append})
        for (auto const& item : *added)
            if (auto const name = item_name(item)) {
                items.push_back(&item.untagged());
                names[*name] = true;
            }
    std::vector<AddedNode> nodes;
    std::optional<Ways> ways;
    for (auto const* item : items) {
        auto const& dialer = (*item)["dialer-proxy"];
        if (!dialer.is_null() && !ways) ways.emplace(config, groups, names);
        nodes.push_back({*item_name(*item), (*item)["type"].untagged() == "direct",
                         dialer.is_null() ? NameMap<bool>() : ways->through(dialer)});
    }
    return nodes;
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

// Those in front are used until the user chooses another.
void offer_nodes(Mapping& group, std::string_view name, std::vector<AddedNode> const& added) {
    auto const members = list_in(group["proxies"]);
    std::vector<Text> in_front, at_end;
    for (auto const& node : added)
        if (!node.connects_directly && !node.way.contains(name))
            in_front.push_back(node.name);
        else if (node.connects_directly && !members.empty() && !takes_all_nodes(group))
            at_end.push_back(node.name);  // so that the group uses others first, also when some of them go
    if (in_front.empty() && at_end.empty()) return;
    group.remove("proxies");
    group.set("proxies", with_added_names(in_front, members, at_end));
}

void update_groups(List& groups, std::vector<AddedNode> const& added, Names const& removed) {
    bool are_offered = added.empty();
    for (auto& item : groups.edit()) {
        auto* group = item.mapping();
        if (!group) continue;
        auto const name = core_name_of(item).value_or("");
        bool const offers = !are_offered && is_select_group(*group);
        are_offered |= offers;
        if (takes_all_nodes(*group)) {
            bool const is_on_way =
                std::ranges::any_of(added, [&](auto& node) { return node.way.contains(name); });
            for (auto const& node : added)
                if (node.connects_directly || node.way.contains(name) ||
                    (is_on_way && !offers && !node.way.empty()))
                    exclude_node(*group, node.name);
        }
        auto const first = first_member(*group);
        auto proxies = group->remove("proxies");
        if (proxies && proxies->list() && !removed.empty())
            std::erase_if(proxies->list()->edit(), [&](Value const& member) {
                auto const name = core_name(member);
                return name && removed.contains(*name);
            });
        if (proxies) group->set("proxies", *std::move(proxies));
        if (offers) offer_nodes(*group, name, added);
        keep_lost_default(*group, first);
    }
}

// Programs ask for names in the form that DNS uses, but the core compares them with what is written in the rule, in
// lowercase. It takes İ, the capital i of Turkish keyboards, for i; DNS doesn't.
void use_ascii_domain(Value& item) {
    auto const* line = item.text();
    auto const rule = line ? parse_rule(*line) : Rule();
    if ((rule.type != "DOMAIN" && rule.type != "DOMAIN-SUFFIX") || is_visible_ascii(rule.payload)) return;
    auto const domain = http::domain_to_ascii(replace_all(rule.payload, "İ", "i"));
    if (!domain || is_blank(*domain) || domain->contains(',')) return;  // it would be another rule
    std::string changed(*line);
    changed.replace(changed.find(rule.payload), rule.payload.size(), *domain);
    item = std::move(changed);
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
        std::for_each_n(items.begin(), edits.prepend.size(), use_ascii_domain);
    }
    if (!edits.append.empty()) {
        auto& items = list.edit();
        auto const first = items.insert(items.end(), edits.append.begin(), edits.append.end());
        std::for_each(first, items.end(), use_ascii_domain);
    }
    config.set(key, std::move(list));

    if (key != "proxies") return;
    auto groups = config.remove("proxy-groups");
    if (!groups) return;
    if (groups->list()) update_groups(*groups->list(), added_nodes(edits, config, *groups->list()), removed);
    config.set("proxy-groups", *std::move(groups));
}

}  // namespace tolmo
