/*
 * Builds nodes, groups and providers from a configuration, answers queries about them as JSON, and
 * runs simulated delay tests. What a group uses is worked out anew for each query: members() lists
 * the candidates, chosen() picks one, and node_behind() follows nested groups down to a node.
 * Nodes are shared, so a delay that a test records shows wherever that node is used. Public
 * methods guard the changing state with the mutex, the const private helpers rely on it being
 * held, and tests let go of it while they sleep.
 */
#include "standins/core/nodes.h"

#include <algorithm>
#include <chrono>
#include <functional>
#include <regex>

#include <fmt/ranges.h>

#include "data/json.h"
#include "data/yaml.h"
#include "standins/core/config.h"
#include "standins/core/node_check.h"
#include "standins/core/plan.h"
#include "standins/core/refusal.h"
#include "standins/core/wire.h"

namespace tolmo::standin {

using namespace std::chrono_literals;

namespace {
// Nodes that exist without being configured, with their shown types. members() also uses the names
// to keep them out of "include-all".
std::map<std::string, std::string> const built_in{{"DIRECT", "Direct"},
                                                  {"REJECT", "Reject"},
                                                  {"REJECT-DROP", "RejectDrop"},
                                                  {"COMPATIBLE", "Compatible"},
                                                  {"PASS", "Pass"}};

// The constructor looks types up with at(), so a type missing here ends in an exception. The rest
// of the code compares the names on the right.
std::map<std::string, std::string> const group_types{{"select", "Selector"},
                                                     {"url-test", "URLTest"},
                                                     {"fallback", "Fallback"},
                                                     {"load-balance", "LoadBalance"}};

// The others give every connection another member.
bool chooses_one(std::string_view group_type) { return group_type != "LoadBalance"; }

// Whether a name fits a group's "filter".
std::function<bool(std::string_view)> matcher(std::string const& pattern) {
    if (pattern.empty()) return [](std::string_view) { return true; };
    // ECMAScript expressions have no "(?i)" prefix, so it is cut off and turned into a flag:
    // "(?i)hk" becomes "hk" with icase, which fits "HK 1".
    auto any_case = pattern.starts_with("(?i)");
    try {
        std::regex regex(pattern.substr(any_case ? 4 : 0),
                         any_case ? std::regex::ECMAScript | std::regex::icase : std::regex::ECMAScript);
        return [regex](std::string_view name) { return std::regex_search(name.begin(), name.end(), regex); };
    } catch (std::regex_error const&) {
        // Reached by syntax that std::regex rejects, such as a lookbehind. The whole pattern,
        // prefix included, is then looked for as plain text.
        return [pattern](std::string_view name) { return name.contains(pattern); };
    }
}

constexpr std::string_view usual_test_url = "https://www.gstatic.com/generate_204";

// Joins values that are JSON already, so finished records needn't be parsed again. Only the names
// still need quoting, which write_json() does. Names are not checked for duplicates.
std::string object(std::vector<std::pair<Text, std::string>> const& members) {
    std::string text = "{";
    for (auto const& [name, json] : members) {
        if (text.size() > 1) text += ',';
        text += write_json(name);
        text += ':';
        text += json;
    }
    return text + "}";
}
// What a group begins with; empty if it chooses by itself, or uses its first member.
std::string default_node(Value const& group, std::string_view type) {
    return type == "Selector" ? text_in(group, "default-selected") : "";
}

}  // namespace

// The order of the steps matters. Configured nodes come first, because add_compatible_provider()
// links names only to nodes that exist already. Providers come before groups, because
// test_url_of() may borrow a provider's address. No lock is taken, as no other thread can have the
// object yet.
Nodes::Nodes(Value const& config, Value const& plan, std::filesystem::path const& folder)
    : dead_([&] {
          std::vector<std::string> names;
          for (auto const& name : list_in(plan, "dead")) names.push_back(text_of(name));
          return names;
      }()),
      dead_after_(time_in(plan, "dead-after").value_or(0ms)),
      seeded_(plan["history"].integer<int>().value_or(0)) {
    if (config.is_null()) return;
    for (auto const& [name, type] : built_in)
        add_node(Mapping{{"name", name}, {"type", type}, {"udp", true}});
    // Collects the configured nodes and groups as well, for the "default" provider and for GLOBAL.
    // The other built-in nodes stay out.
    auto everything = List::of("DIRECT", "REJECT");
    for (auto const& proxy : list_in(config, "proxies")) {
        add_node(proxy);
        everything.append(nodes_.back()->name());
    }
    for (auto const& [name, provider] : mapping_in(config, "proxy-providers")) {
        auto key = text_of(name);
        // A failure is dropped, so that the provider still exists, only without nodes;
        // update_provider() can fill it later. It is filled in the map, not before it gets there.
        Provider made{key, ProviderFile(provider, folder), text_in(provider["health-check"], "url"), {}};
        (void)fill(providers_.emplace(key, std::move(made)).first->second);
    }
    for (auto const& group : list_in(config, "proxy-groups")) {
        auto const& type = group_types.at(text_in(group, "type"));
        groups_.push_back(
            {group, text_in(group, "name"), type, test_url_of(group), default_node(group, type)});
        everything.append(groups_.back().name);
        add_compatible_provider(groups_.back().name, list_in(group, "proxies"), groups_.back().test_url,
                                folder);
    }
    add_compatible_provider("default", everything, "", folder);
    // A configured group of this name takes precedence. Otherwise nothing is selected in it, so
    // chosen() falls back on its first member, DIRECT. It is made after `everything` is complete
    // and so doesn't contain itself.
    if (!find_group("GLOBAL"))
        groups_.push_back(
            {Mapping{{"proxies", everything}}, "GLOBAL", "Selector", std::string(usual_test_url)});
}

// nodes_ keeps the order for listings and by_name_ serves lookups. If a name comes twice, both
// nodes are listed, but the name leads to the later one.
void Nodes::add_node(Value const& config) {
    nodes_.push_back(std::make_shared<Node>(config, "", seeded_));
    by_name_[nodes_.back()->name()] = nodes_.back();
}

// The core also shows what the configuration lists itself as providers.
void Nodes::add_compatible_provider(std::string const& name, List const& members, std::string const& test_url,
                                    std::filesystem::path const& folder) {
    // So a group that only draws on providers, without "proxies" of its own, gets none.
    if (members.empty()) return;
    Provider provider{name, ProviderFile(Mapping{{"type", "compatible"}}, folder), test_url, {}};
    for (auto const& member : members) {
        provider.listed.emplace_back(text_of(member));
        // Only nodes are linked. A group's name stays in `listed` alone, and json() looks it up
        // when it is needed.
        if (auto node = by_name_.find(provider.listed.back()); node != by_name_.end())
            provider.nodes.push_back(node->second);
    }
    // An earlier provider of the same name stays, for example a configured one that is called like
    // the group.
    providers_.try_emplace(name, std::move(provider));
}

Result<> Nodes::fill(Provider& provider) const {
    if (provider.file.vehicle() == "Compatible") return {};
    auto proxies = provider.file.payload();
    // The text counts only if there is no payload and it can be read as YAML. If neither gives a
    // list, the provider is filled with no nodes, which is not a failure.
    if (auto read = read_yaml(provider.file.text()); proxies.empty() && read)
        proxies = list_in(*read, "proxies");
    std::vector<std::shared_ptr<Node>> nodes;
    for (auto const& proxy : proxies) {
        // The number of nodes accepted so far is also the index of this one, counted from 0: after
        // two good nodes, a bad third is reported as "proxy 2 error".
        TRY(check_node(proxy).context("proxy {} error", nodes.size()));
        nodes.push_back(std::make_shared<Node>(proxy, provider.name, seeded_));
    }
    // These are new objects, so delays recorded earlier are not carried over. A test still under
    // way holds the old nodes by shared_ptr and records into those.
    provider.nodes = std::move(nodes);
    return {};
}

Nodes::Group const* Nodes::find_group(std::string_view name) const {
    // The pointer stays valid after construction, since groups_ gets no more entries then. Callers
    // also use nullptr to tell that a name isn't a group's.
    auto found = std::ranges::find(groups_, name, &Group::name);
    return found == groups_.end() ? nullptr : &*found;
}

std::vector<Provider const*> Nodes::providers_of(Value const& group) const {
    std::vector<Provider const*> used;
    // With either option "use" is ignored, and the providers come in the order of their names.
    // "Compatible" ones are left out, as they only repeat what the configuration lists itself.
    if (group["include-all"].boolean(false) || group["include-all-providers"].boolean(false)) {
        for (auto const& [_, provider] : providers_)
            if (provider.file.vehicle() != "Compatible") used.push_back(&provider);
    } else {
        // Throws for a name that no provider has, so the configuration must have been checked for
        // that.
        for (auto const& name : list_in(group, "use")) used.push_back(&providers_.at(text_of(name)));
    }
    return used;
}

std::string Nodes::test_url_of(Value const& group) const {
    auto url = text_in(group, "url");
    for (auto const* provider : providers_of(group))
        if (url.empty()) url = provider->test_url;
    return url.empty() ? std::string(usual_test_url) : url;
}

// Names under "proxies" come first and are not filtered; the configuration's nodes and then the
// providers' nodes follow, both filtered. With "proxies" [A], "include-all", the filter "hk" and
// the nodes A, hk1 and us1, the members are A and hk1. The order counts, as chosen() prefers
// earlier members.
std::vector<Nodes::Member> Nodes::members(Group const& group) const {
    std::vector<Member> members;
    auto add = [&](Text const& name) {
        auto node = by_name_.find(name);
        // No node means that the name is a group's, and node_behind() relies on that.
        members.push_back({name, node == by_name_.end() ? nullptr : node->second});
    };
    for (auto const& name : list_in(group.config, "proxies")) add(text_of(name));

    auto with_all = group.config["include-all"].boolean(false);
    auto filter = matcher(text_in(group.config, "filter")),
         exclude = matcher(text_in(group.config, "exclude-filter"));
    // An empty pattern fits every name, so without this flag a group that has no "exclude-filter"
    // would lose all its filtered members.
    auto excludes = !text_in(group.config, "exclude-filter").empty();
    auto add_filtered = [&](std::shared_ptr<Node> const& node) {
        if (filter(node->name()) && !(excludes && exclude(node->name())))
            members.push_back({node->name(), node});
    };
    // nodes_ holds the built-in nodes too, and they must not come in through an "include" option.
    if (with_all || group.config["include-all-proxies"].boolean(false))
        for (auto const& node : nodes_)
            if (!built_in.contains(node->name().str())) add_filtered(node);
    for (auto const* provider : providers_of(group.config))
        std::ranges::for_each(provider->nodes, add_filtered);
    // The result is thus never empty, which chosen() needs for front() and min_element().
    auto const instead = text_in(group.config, "empty-fallback");
    if (members.empty()) add(instead.empty() ? "COMPATIBLE" : instead);
    return members;
}

// Returns a reference into `members`, so the caller must keep that vector while it uses the
// result. A selection that is no longer a member is passed over but not erased, and counts again
// if the member comes back.
Nodes::Member const& Nodes::chosen(Group const& group, std::vector<Member> const& members) const {
    if (auto found = std::ranges::find(members, group.selected, &Member::name); found != members.end())
        return *found;
    // 0 means failed or untested and must not win as the shortest delay, so it becomes 65536, one
    // more than a uint16_t can hold. Delays of 0, 120 and 90 thus give the third member. If all
    // are 0, the first wins.
    auto delay = [&](Member const& member) {
        auto last = node_behind(member)->last_delay(group.test_url);
        return last > 0 ? last : 0x10000;
    };
    if (group.type == "URLTest") return *std::ranges::min_element(members, {}, delay);
    // alive() goes by the last test at any address, and an untested node counts as alive. If none
    // is alive, a Fallback group uses its first member, as the other types left here do.
    auto found =
        std::ranges::find_if(members, [&](auto const& member) { return node_behind(member)->alive(); });
    return group.type == "Fallback" && found != members.end() ? *found : members.front();
}

// Calls itself through nested groups until a member has a node. The name must be a group's if
// there is no node, and groups must not contain each other in a circle, or this wouldn't end.
std::shared_ptr<Node> Nodes::node_behind(Member const& member) const {
    if (member.node) return member.node;
    auto const* group = find_group(member.name);
    auto all = members(*group);
    return node_behind(chosen(*group, all));
}

std::vector<std::string> Nodes::chain_from(std::string const& target) const {
    std::lock_guard guard(mutex_);
    // Grows at the front until the name there is no group's. If "Proxy" uses "Auto" and that uses
    // "hk1", it goes from [Proxy] to [Auto, Proxy] to [hk1, Auto, Proxy].
    std::vector<std::string> chain{target};
    while (auto const* group = find_group(chain.front())) {
        auto all = members(*group);
        chain.insert(chain.begin(), chosen(*group, all).name.str());
    }
    return chain;
}

// dead_ is constant, so no lock is needed. Taking one would block for good in select(), which
// calls this with the mutex held.
bool Nodes::answers(std::string const& node) const { return std::ranges::count(dead_, node) == 0; }

std::string Nodes::server_of(std::string const& node) const {
    std::lock_guard guard(mutex_);
    auto const found = find_node(node);
    return found ? found->server() : "";
}

std::string Nodes::json(Group const& group) const {
    auto all = members(group);
    List names;
    for (auto const& member : all) names.append(member.name);
    auto const& now = chosen(group, all);
    Mapping record{{"alive", node_behind(now)->alive()},
                   {"all", names},
                   {"extra", Mapping()},
                   {"hidden", group.config["hidden"].boolean(false)},
                   {"history", List()},
                   {"icon", text_in(group.config, "icon")},
                   {"name", group.name},
                   {"type", group.type},
                   {"udp", true}};
    if (chooses_one(group.type)) record.set("now", now.name);
    // In these two types `selected` overrides the automatic choice, so it is shown apart from
    // "now". It is empty while they choose by themselves.
    if (group.type == "URLTest" || group.type == "Fallback") record.set("fixed", group.selected);
    if (group.type == "Selector") {
        record.set("testUrl", group.test_url == usual_test_url ? "" : group.test_url);
    } else {
        auto const expected = text_in(group.config, "expected-status");
        record.set("testUrl", group.test_url);
        record.set("expectedStatus", expected.empty() ? "*" : expected);
    }
    return write_json(record);
}

std::string Nodes::json(Provider const& provider) const {
    std::vector<std::string> proxies;
    // Keeps the listed order, with nodes and groups mixed. Each name must belong to one of the
    // two, since the group is used without a check.
    for (auto const& name : provider.listed) {
        auto node = by_name_.find(name);
        proxies.push_back(node != by_name_.end() ? node->second->json() : json(*find_group(name)));
    }
    if (provider.listed.empty())
        for (auto const& node : provider.nodes) proxies.push_back(node->json());
    Mapping record{{"name", provider.name},
                   {"type", "Proxy"},
                   {"vehicleType", provider.file.vehicle()},
                   {"testUrl", provider.test_url},
                   {"expectedStatus", "*"},
                   {"updatedAt", timestamp(provider.file.updated_at())}};
    if (!provider.file.figures().is_null()) record.set("subscriptionInfo", provider.file.figures());
    // Dropping the closing brace lets the finished records be added as text: {"name":"a"} becomes
    // {"name":"a","proxies":[...]}.
    auto text = write_json(record);
    text.pop_back();
    return fmt::format(R"({},"proxies":[{}]}})", text, fmt::join(proxies, ","));
}

std::string Nodes::all() const {
    std::lock_guard guard(mutex_);
    std::vector<std::pair<Text, std::string>> records;
    for (auto const& node : nodes_) records.emplace_back(node->name(), node->json());
    for (auto const& group : groups_) records.emplace_back(group.name, json(group));
    add_provided(records);
    return "{\"proxies\":" + object(records) + "}";
}

// Of several nodes with one name the core shows any. Here each reply takes another.
void Nodes::add_provided(std::vector<std::pair<Text, std::string>>& records) const {
    std::unordered_map<Text, std::vector<std::shared_ptr<Node>>> provided;
    for (auto const& [_, provider] : providers_)
        if (provider.file.vehicle() != "Compatible")
            for (auto const& node : provider.nodes) provided[node->name()].push_back(node);
    // Changes in a const method, hence mutable; the lock that all() holds guards it.
    ++replies_;
    // With two provided nodes of a record's name, the remainder by 3 decides: 0 leaves the record,
    // 1 and 2 put the first or second node's in its place. extract() also takes the name out of
    // the map, so the loop below adds only names that have no record yet.
    for (auto& [name, json] : records)
        if (auto same = provided.extract(name))
            if (auto const turn = replies_ % (same.mapped().size() + 1))
                json = same.mapped()[turn - 1]->json();
    for (auto const& [name, same] : provided)
        records.emplace_back(name, same[replies_ % same.size()]->json());
}

// The configuration's own nodes go before those of providers, which are searched in the order of
// their names. The shared_ptr keeps the node alive after the lock is released, even if an update
// replaces the provider's list.
std::shared_ptr<Node> Nodes::find_node(std::string const& name) const {
    if (auto own = by_name_.find(name); own != by_name_.end()) return own->second;
    for (auto const& [_, provider] : providers_)
        for (auto const& node : provider.nodes)
            if (node->name() == name) return node;
    return nullptr;
}

std::string Nodes::groups() const {
    std::lock_guard guard(mutex_);
    std::vector<std::string> records;
    for (auto const& group : groups_) records.push_back(json(group));
    return "{\"proxies\":" + unordered_list(std::move(records)) + "}";
}

std::string Nodes::providers() const {
    std::lock_guard guard(mutex_);
    std::vector<std::pair<Text, std::string>> records;
    for (auto const& [name, provider] : providers_) records.emplace_back(name, json(provider));
    return "{\"providers\":" + object(records) + "}";
}

Result<std::string> Nodes::one(std::string const& name) const {
    std::lock_guard guard(mutex_);
    if (auto node = find_node(name)) return node->json();
    if (auto const* group = find_group(name)) return json(*group);
    return not_found();
}

Result<std::string> Nodes::one_in_provider(std::string const& provider, std::string const& name) const {
    std::lock_guard guard(mutex_);
    auto const found = providers_.find(provider);
    if (found == providers_.end()) return not_found();
    for (auto const& node : found->second.nodes)
        if (node->name() == name) return node->json();
    // A group counts only if this provider lists it, not just because it exists.
    bool const is_listed = std::ranges::count(found->second.listed, Text(name)) > 0;
    if (auto const* group = find_group(name); group && is_listed) return json(*group);
    return not_found();
}

Result<std::string> Nodes::group(std::string const& name) const {
    std::lock_guard guard(mutex_);
    if (auto const* group = find_group(name)) return json(*group);
    return not_found();
}

Result<std::string> Nodes::provider(std::string const& name) const {
    std::lock_guard guard(mutex_);
    auto found = providers_.find(name);
    if (found == providers_.end()) return not_found();
    return json(found->second);
}

Result<> Nodes::select(std::string const& group, std::string const& member, Wait const& wait) {
    std::unique_lock lock(mutex_);
    auto found = std::ranges::find(groups_, group, &Group::name);
    // A node's name gets another refusal than an unknown one: it exists but can't choose.
    if (found == groups_.end())
        return by_name_.contains(group) ? Refusal{400, "Must be a Selector"} : not_found();
    if (!chooses_one(found->type)) return Refusal{400, "Must be a Selector"};
    auto const all = members(*found);
    auto const chosen = std::ranges::find(all, member, &Member::name);
    if (chosen == all.end()) return Refusal{400, "Selector update error: proxy not exist"};
    found->selected = member;
    auto const node = node_behind(*chosen);
    if (found->type != "Fallback" || answers(node->name().str())) return {};
    // test() locks the mutex itself, so it must be released first, and the address is copied while
    // it is still held. `found` stays valid, as groups_ doesn't change its size.
    auto const url = found->test_url;
    lock.unlock();
    test({node}, url, Wait(wait, 5s));
    lock.lock();
    found->selected.clear();  // it still doesn't answer
    return {};
}

Result<> Nodes::unfix(std::string const& group) {
    std::lock_guard guard(mutex_);
    auto found = std::ranges::find(groups_, group, &Group::name);
    // Only URLTest and Fallback groups get past both checks. The first refuses unknown names, the
    // second nodes, selectors and load balancers; it looks for end() before it reads the type.
    if (found == groups_.end() && !by_name_.contains(group)) return not_found();
    if (found == groups_.end() || found->type == "Selector" || !chooses_one(found->type))
        return body_invalid();
    found->selected.clear();
    return {};
}

void Nodes::put_back(Choices::ByGroup const& earlier) {
    std::lock_guard guard(mutex_);
    // Only a group still at its default is changed, so a choice made in the meantime isn't
    // overwritten.
    for (auto& group : groups_)
        if (auto choice = earlier.find(group.name);
            choice != earlier.end() && group.selected == default_node(group.config, group.type))
            group.selected = choice->second;
}

Result<std::uint16_t> Nodes::test(std::string const& name, std::string const& url, Wait const& limit) {
    std::unique_lock lock(mutex_);
    auto node = find_node(name);
    // node_behind() uses the group without a check, so the name must be known to exist before it
    // is called.
    if (!node && !find_group(name)) return not_found();
    if (!node) node = node_behind({name, nullptr});
    lock.unlock();
    return test({node}, url, limit).front();
}

Result<std::uint16_t> Nodes::test_in_provider(std::string const& provider, std::string const& name,
                                              std::string const& url, Wait const& limit) {
    std::unique_lock lock(mutex_);
    auto found = providers_.find(provider);
    if (found == providers_.end()) return not_found();
    auto node = std::ranges::find(found->second.nodes, name, [](auto const& node) { return node->name(); });
    bool const is_group = std::ranges::count(found->second.listed, Text(name)) > 0 && find_group(name);
    if (node == found->second.nodes.end() && !is_group) return not_found();
    // For a group `node` may be end(), so it is dereferenced only if the name isn't a listed
    // group's.
    auto tested = is_group ? node_behind({name, nullptr}) : *node;
    lock.unlock();
    return test({tested}, url, limit).front();
}

Result<std::string> Nodes::test_group(std::string const& name, std::string const& url, Wait const& limit) {
    std::unique_lock lock(mutex_);
    auto group = std::ranges::find(groups_, name, &Group::name);
    if (group == groups_.end()) return not_found();
    // chosen() ranks a URLTest group's members by their delays at the group's own address, so that
    // one is tested, whatever the caller asks for.
    auto const address = group->type == "URLTest" ? group->test_url : url;
    auto all = members(*group);
    std::vector<std::shared_ptr<Node>> nodes;
    // One entry for each member, in the same order, so that delays[i] below belongs to all[i]. A
    // group among the members is shown under its own name with the delay of the node behind it.
    for (auto const& member : all) nodes.push_back(node_behind(member));
    lock.unlock();

    auto delays = test(nodes, address, limit);
    Mapping answered;
    for (std::size_t i = 0; i < all.size(); ++i)
        if (delays[i]) answered.set(all[i].name, *delays[i]);
    if (answered.empty()) return Refusal{504, "get delay: all proxies timeout"};
    return write_json(answered);
}

Result<> Nodes::test_provider(std::string const& name, Wait const& wait) {
    std::unique_lock lock(mutex_);
    auto found = providers_.find(name);
    if (found == providers_.end()) return not_found();
    auto nodes = found->second.nodes;
    auto url = found->second.test_url.empty() ? std::string(usual_test_url) : found->second.test_url;
    lock.unlock();
    // An empty list must not get to test(), which takes the maximum of the times. The results are
    // dropped here; they show in the nodes' histories.
    if (!nodes.empty()) test(nodes, url, Wait(wait, 5s));
    return {};
}

// All at once, so it takes as long as the slowest of them.
std::vector<Result<std::uint16_t>> Nodes::test(std::vector<std::shared_ptr<Node>> const& nodes,
                                               std::string const& url, Wait const& limit) {
    std::vector<std::uint16_t> delays;  // 0 for those that fail
    std::vector<std::chrono::milliseconds> times;
    for (auto const& node : nodes) {
        bool const dead = !answers(node->name().str());
        // An empty address and the Reject types fail at once, while a dead node takes dead_after_
        // to fail.
        bool const fails = dead || url.empty() || node->type().starts_with("Reject");
        delays.push_back(fails ? 0 : node->delay_to(url));
        times.push_back(dead ? dead_after_ : std::chrono::milliseconds(delays.back()));
    }
    auto begin = Clock::now();
    // Sleeps without the lock, so queries are answered in the meantime. The time is measured
    // because `limit` can end the sleep early: if that happens after 150 ms, a node with 100 ms
    // has answered and one with 250 ms has timed out.
    sleep_for(std::ranges::max(times), limit);
    auto waited = Clock::now() - begin;

    std::vector<Result<std::uint16_t>> results;
    // Needed for record(), as queries read the histories under this mutex.
    std::lock_guard guard(mutex_);
    for (std::size_t i = 0; i < nodes.size(); ++i) {
        auto timed_out = times[i] > waited;
        nodes[i]->record(url, timed_out ? 0 : delays[i]);
        if (timed_out)
            results.push_back(Refusal{504, "Timeout"});
        else if (delays[i] == 0)
            results.push_back(Refusal{503, "An error occurred in the delay test"});
        else
            results.push_back(delays[i]);
    }
    return results;
}

Result<> Nodes::update_provider(std::string const& name, Wait const& wait) {
    // update_file() is given the mutex, so it must not be held yet.
    TRY(update_file(providers_, mutex_, name, wait));
    std::lock_guard guard(mutex_);
    if (auto const filled = fill(providers_.at(name)); !filled) return Refusal{503, filled.failure().full()};
    return {};
}

bool Nodes::misses_files() const { return !without_file(providers_, mutex_).empty(); }

void Nodes::fetch_missing(Output& output, Wait const& wait) {
    // A provider that fails is logged and doesn't keep the others from being fetched.
    for (auto const& name : without_file(providers_, mutex_))
        if (auto const updated = update_provider(name, wait); !updated)
            output.log(Level::error,
                       fmt::format("initial proxy provider {} error: {}", name, updated.failure().message()));
}

}  // namespace tolmo::standin
