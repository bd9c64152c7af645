#include "core/selection/chosen_nodes.h"

#include <algorithm>
#include <functional>
#include <set>

#include <fmt/ranges.h>

#include "base/parallel.h"
#include "brask-tolmo-config-render/missing_geo_data.h"
#include "brask-tolmo-config-render/selector_node.h"
#include "brask-tolmo-faults/fault.h"
#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-task/retry.h"
#include "config/profile_list.h"
#include "core/notify/page_events.h"
#include "core/runstate/run_state.h"
#include "core/selection/empty_groups.h"
#include "core/selection/group_nodes.h"
#include "core/selection/lost_nodes.h"
#include "core/selection/open_connections.h"
#include "corelink/mihomo.h"

namespace tolmo {

using namespace std::chrono_literals;

namespace {

constexpr auto category = LogCategory::Config;
constexpr auto longest_wait = 3s;
constexpr auto request_limit = 10s;

bool is_unanswered(Failure const& failure) {
    auto const fault = fault_of(failure);
    return fault && fault->kind == FaultKind::CoreSilent;
}

// Returns whether it changed anything. Of several records for a group, the last one counts.
bool set_choice(std::optional<std::vector<PrfSelected>>& selected, std::string_view group,
                std::string_view node) {
    auto records = selected.value_or(std::vector<PrfSelected>());
    auto const record = std::ranges::find(records.rbegin(), records.rend(), group, &PrfSelected::name);
    bool const is_listed = record != records.rend();
    if (is_listed ? record->now == node : node.empty()) return false;
    if (node.empty())
        std::erase_if(records, [&](PrfSelected const& one) { return one.name == group; });
    else if (is_listed)
        record->now = node;
    else
        records.push_back({group, node});
    selected = records.empty() ? std::nullopt : std::optional(std::move(records));
    return true;
}

}  // namespace

ChosenNodes::ChosenNodes(Needs needs)
    : needs_(std::move(needs)), look_("chosen-nodes", std::bind_front(&ChosenNodes::look, this), [] {
          log_error(category, "selected nodes activation panicked");
      }) {}

ChosenNodes::Load ChosenNodes::current_load() const {
    return {needs_.config.profiles.latest()->current.value_or(""), needs_.run_state.readiness(),
            needs_.core.configuration_loads()};
}

Text ChosenNodes::id_of_load(Wait const& wait) const {
    auto const direct = needs_.core.get_proxy_by_name("DIRECT", wait);
    return direct ? direct->id.value_or("") : "";
}

// The user's choice

Result<> ChosenNodes::choose(Wait const& wait, std::string const& group, std::string const& node) {
    Result<> told = Failure(Stopped());  // if the wait ends before the list is free
    auto const saved = edit_profiles(needs_.config, wait, [&](IProfiles& profiles) -> Result<bool> {
        told = tell(group, node, wait);
        auto profile = told_for_.profile;
        if (told) {
            told = check_is_kept(group, node, wait);
            if (!told) return told.failure();
            told_[Text(group)] = node;
            profile = profile_in_core(wait);
            look_soon();  // it may be a group without nodes, and the stand-in group for missing geo data follows
        } else {
            bool const is_there = told_for_ == current_load() && !is_unanswered(told.failure());
            if (is_there || wait.ended()) return told.failure();
            told = Result<>();
            --told_for_.number;  // so all groups are told once the core is there
            look_soon();
        }
        return remember(profiles, profile, group, node);
    });
    if (told && !saved) {
        log_warn(category, "Failed to persist proxy selection for {}: {}", group, saved.failure().message());
        return saved.failure();  // the group gets back the node that the list names
    }
    if (saved && *saved) needs_.events.announce_refresh(TolmoEvent::RefreshProfiles);
    return told;
}

bool ChosenNodes::is_fallback(std::string_view group) const {
    auto const runtime = needs_.config.runtime.latest();
    auto const* groups = runtime->config ? (*runtime->config)["proxy-groups"].untagged().list() : nullptr;
    return groups && std::ranges::any_of(*groups, [&](Value const& one) {
               return one.untagged()["name"].untagged() == group &&
                      one.untagged()["type"].untagged() == "fallback";
           });
}

// A Fallback group accepts any member, but drops it again at once if the node doesn't answer.
Result<> ChosenNodes::check_is_kept(std::string const& group, std::string const& node,
                                    Wait const& wait) const {
    if (node.empty() || !is_fallback(group)) return {};
    auto const now = needs_.core.get_proxy_by_name(group, wait);
    if (!now || now->fixed == node) return {};
    return fail("{} doesn't answer, so the group {} goes on choosing by itself", node, group);
}

Result<> ChosenNodes::save_chosen_node(Wait const& wait, std::string const& group, std::string const& node) {
    if (TRY(edit_profiles(needs_.config, wait, [&](IProfiles& profiles) -> Result<bool> {
            return remember(profiles, profile_in_core(wait), group, node);
        })))
        needs_.events.announce_refresh(TolmoEvent::RefreshProfiles);
    return {};
}

Result<> ChosenNodes::keep_used_nodes(Wait const& wait) {
    if (TRY(edit_profiles(needs_.config, wait, [&](IProfiles& profiles) -> Result<bool> {
            if (told_for_ != current_load()) return false;  // the core may have another profile's groups
            auto const groups = TRY(needs_.core.get_groups(wait));
            auto* item = profiles.edit_item(told_for_.profile);
            bool has_changed = false;
            for (auto const& [name, _, used, is_direct] : find_lost(groups)) {
                if (!item || is_direct) continue;
                auto const* group = find_group(groups, Text(name));
                bool const is_selector = group && group->type == corelink::ProxyType::Selector;
                has_changed |= set_choice(item->selected, name, is_selector ? used : "");
            }
            return has_changed;
        })))
        needs_.events.announce_refresh(TolmoEvent::RefreshProfiles);
    return {};
}

// Amid a switch, the core may have loaded the next one already, and the switch only waits for its providers.
Text ChosenNodes::profile_in_core(Wait const& wait) const {
    auto const id = id_of_load(wait);
    return id.empty() || id == told_id_ ? told_for_.profile : current_load().profile;
}

bool ChosenNodes::remember(IProfiles& profiles, Text const& profile, std::string_view group,
                           std::string_view node) const {
    auto* item = profiles.edit_item(profile.empty() ? profiles.current.value_or("") : profile);
    if (!item || !set_choice(item->selected, group, node)) return false;
    if (profile != told_for_.profile) return true;
    // The user has seen by now what is used in place of groups that are gone, so their nodes are forgotten.
    std::set<std::string, std::less<>> gone;
    for (auto const& lost : needs_.run_state.snapshot_run_state().lost_nodes)
        if (!told_.contains(Text(lost.group))) gone.insert(lost.group);
    if (item->selected)
        std::erase_if(*item->selected,
                      [&](PrfSelected const& one) { return gone.contains(one.name.value_or("")); });
    return true;
}

void ChosenNodes::keep_choices_of_panels(Wait const& wait) {
    Wait const soon(wait, 2s);
    auto const kept = edit_profiles(needs_.config, soon, [&](IProfiles& profiles) -> Result<bool> {
        auto load = current_load();
        load.profile = told_for_.profile;  // the core runs with it until a switch has brought another
        // Until it has loaded all, a group can show another node than the one that it will use.
        bool const is_settled = !load.profile.empty() && told_for_ == load && core_has_loaded(soon);
        auto const groups = is_settled ? TRY(needs_.core.get_groups(soon)) : corelink::Groups();
        bool const has_begun_anew = is_settled && id_of_load(soon) != told_id_;
        auto const choices = profiles.chosen_nodes(load.profile);
        // Amid a switch, the latest configuration is the next profile's.
        GroupDefaults const defaults(needs_.config.runtime.data()->config.value_or(Mapping()), choices);
        bool has_changed = false;
        for (auto const& group : groups.proxies) {
            if (is_stand_in_group(group.name)) continue;
            auto const told = node_in(told_, group.name);
            auto const node = choice_in(group);
            // The group may also have lost its node, or dropped a dead one.
            if (!told || node == *told || node.empty() || !(told->empty() || has_member(group, *told)))
                continue;
            // If nothing names a node that it has, the group uses its first, which changes with its lists. In older cores,
            // all groups begin with that.
            bool const is_named =
                told->empty() || told == node_in(choices, group.name) || told == defaults.of(group);
            if ((has_begun_anew || !is_named) && has_member(group, node) && node == group.all->front())
                continue;
            log_info(category, "Another program has selected a node for proxy: {}, node: {}", group.name,
                     node);
            has_changed |= remember(profiles, load.profile, group.name, node);
            told_[group.name] = node;
        }
        if (!has_changed) return fail("nothing to keep");  // leaves the list alone
        return true;
    });
    if (kept) needs_.events.announce_refresh(TolmoEvent::RefreshProfiles);
}

// The core's groups

void ChosenNodes::put_in_place(Wait const& wait) {
    Wait const soon(wait, longest_wait);
    auto const edits = needs_.config.profiles.lock_edits(soon);
    if (edits && told_for_ != current_load()) tell_groups(*edits, soon);
    if (!soon.timed_out()) return;
    log_warn(category, "starting without having put the selected nodes back yet; still trying");
    look_soon();
}

void ChosenNodes::look(Wait const& wait) {
    // Not within a change: a server that stays silent can hold up the core for a minute.
    retry_until_done({.attempts = 900, .delay = 100ms}, wait,
                     [&] { return !needs_.run_state.readiness().is_ready() || core_has_loaded(wait); });
    test_dropped_nodes(wait);
    auto const change = needs_.config.begin_change(wait);
    if (!change) return;
    keep_choices_of_panels(wait);
    auto const groups = [&] {
        auto const edits = needs_.config.profiles.lock_edits(wait);
        return edits ? tell_groups(*edits, wait) : std::nullopt;
    }();
    if (groups) report_empty_groups(*groups, wait);
}

// A Fallback group drops its node during an outage, and the core's next test of that can be minutes away. The core keeps the
// result of this one, and has_dropped() reads it there.
void ChosenNodes::test_dropped_nodes(Wait const& wait) const {
    auto const profiles = needs_.config.profiles.data();
    for (auto const& [group, node] : profiles->chosen_nodes(profiles->current.value_or(""))) {
        if (!is_fallback(group)) continue;
        auto const now = needs_.core.get_proxy_by_name(group, wait);
        // With an "expected-status", the group may refuse a node that answers, and would take this for a test of its own.
        if (now && now->fixed != node && now->expected_status.value_or("*") == "*")
            (void)needs_.core.delay_proxy_by_name(node, now->test_url.value_or(""), 2000, wait).ok();
    }
}

void ChosenNodes::forget_profile() {
    if (auto const edits = needs_.config.profiles.lock_edits(Wait())) told_for_.profile = "";
}

bool ChosenNodes::core_has_loaded(Wait const& wait) const {
    return needs_.core.has_loaded(wait).value_or(false);
}

std::optional<corelink::Groups> ChosenNodes::tell_groups(Edits const&, Wait const& wait) {
    auto const load = current_load();
    auto const runtime = needs_.config.runtime.latest();
    auto const& problem = runtime->profile_problem;
    // Without the profile, the core has none of its groups.
    if (!load.core.is_ready() || (problem && problem->kind != ProfileProblemKind::UpdateRefused))
        return std::nullopt;
    bool const is_other_profile = load.core == told_for_.core && load.profile != told_for_.profile;
    // The core refuses connections until then. If that takes longer, look() is called afterwards.
    if (load != told_for_ &&
        !retry_until_done({.attempts = 50, .delay = 20ms}, wait, [&] { return core_has_loaded(wait); }))
        return std::nullopt;
    auto id = id_of_load(wait);
    bool const is_new = load != told_for_ || id != told_id_;
    bool has_changed = is_new;
    auto groups = needs_.core.get_groups(wait);
    if (!groups) {
        if (is_unanswered(groups.failure())) needs_.on_silent_groups();
        log_debug(category, "mihomo proxies are not ready yet: {}", groups.failure().message());
        return std::nullopt;
    }
    if (is_new) told_.clear();

    struct Order {
        Text group, node;
        Result<> told = {};
    };
    std::vector<Order> orders;
    auto choices = needs_.config.profiles.data()->chosen_nodes(load.profile);
    auto const config = runtime->config.value_or(Mapping());
    for (auto const& group : groups->proxies)
        if (is_stand_in_group(group.name))
            if (auto node = node_for_stand_in(group, *groups, choices, config))
                choices[group.name] = *std::move(node);
    GroupDefaults const defaults(config, choices);
    for (auto const& group : groups->proxies) {
        auto const node = node_for(group, node_in(choices, group.name), defaults);
        if (!node) {
            told_.erase(group.name);
            continue;
        }
        bool const is_known = node_in(told_, group.name) == node;
        if (uses_former_node(group) ||
            (choice_in(group) != *node && (!is_known || has_dropped(group, *node, wait)))) {
            orders.push_back({group.name, *node});
        } else if (!is_known) {  // its nodes have come only now, for example
            told_[group.name] = *node;
            has_changed = true;
        }
    }
    // A Fallback group answers only once it has tested the node.
    for_each_in_parallel(needs_.pool, orders,
                         [&](Order& order) { order.told = tell(order.group, order.node, wait); });
    if (wait.ended()) return std::nullopt;
    for (auto const& [group, node, told] : orders) {
        if (told) {
            told_[group] = node;
            log_info(category, "Selected node for proxy: {}, node: {}", group, node);
        } else {
            log_error(category, "{}", told.failure().full());
            if (is_unanswered(told.failure())) return std::nullopt;
        }
    }
    if (!orders.empty()) {
        if (auto now = needs_.core.get_groups(wait)) groups = std::move(now);
        for (auto const& order : orders)
            if (auto const* group = find_group(*groups, order.group); group && group->now)
                needs_.show_choice(group->name, *group->now);
    }
    told_for_ = load;
    told_id_ = std::move(id);
    report_lost_nodes(*groups);
    if (has_changed || !orders.empty()) {
        needs_.connections.end(is_other_profile ? OpenConnections::AllButLocal : OpenConnections::Misrouted);
        needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
    }
    return groups.take();
}

// A group drops its fixed node for good when a panel tests the group, and a Fallback group also once a test of the node fails,
// as without a network.
bool ChosenNodes::has_dropped(corelink::Proxy const& group, Text const& node, Wait const& wait) const {
    if (group.type == corelink::ProxyType::Selector || node.empty() || choice_in(group) == node) return false;
    auto const now = needs_.core.get_proxy_by_name(node, wait);
    if (!now) return false;
    // Telling the group one that fails its own test can take 5 s, and is in vain.
    auto const* tested = now->extra.find(group.test_url.value_or(""));
    return tested ? tested->alive : now->alive;
}

Result<> ChosenNodes::tell(std::string_view group, std::string_view node, Wait const& wait) const {
    Wait const soon(wait, request_limit);
    return node.empty() ? needs_.core.unfixed_proxy(group, soon)
                        : needs_.core.select_node_for_group(group, node, soon);
}

std::vector<LostNode> ChosenNodes::find_lost(corelink::Groups const& groups) const {
    return find_lost_nodes(needs_.config.profiles.data()->chosen_nodes(told_for_.profile), groups,
                           needs_.config.runtime.latest()->config.value_or(Mapping()),
                           needs_.config.core_config.latest()->get_mode().value_or("rule").view());
}

void ChosenNodes::report_lost_nodes(corelink::Groups const& groups) {
    auto lost = find_lost(groups);
    if (lost != needs_.run_state.snapshot_run_state().lost_nodes)
        for (auto const& [group, node, used, _] : lost)
            log_warn(category, "the group {} has no node {} any more and uses {}", group, node, used);
    needs_.run_state.set<&RunFacts::lost_nodes>(std::move(lost));
}

void ChosenNodes::report_empty_groups(corelink::Groups const& groups, Wait const& wait) {
    auto const find_empty = [&](corelink::Groups const& now) {
        return find_empty_groups(now, needs_.config.runtime.latest()->config.value_or(Mapping()),
                                 needs_.config.core_config.latest()->get_mode().value_or("rule").view());
    };
    auto empty = find_empty(groups);
    if (!empty.empty()) {
        // While a list of nodes can't be loaded, ProviderWatch tells of that instead. It may also have come just now.
        auto const lists = needs_.core.get_proxy_providers(wait);
        auto const is_missing = [](auto const& list) {
            return list.value.has_own_nodes() && list.value.proxies.empty();
        };
        bool const has_all = lists && std::ranges::none_of(lists->providers, is_missing);
        auto const now = has_all ? needs_.core.get_groups(wait) : corelink::Groups();
        empty = now ? find_empty(*now) : std::vector<EmptyGroup>();
    }

    auto const told = needs_.run_state.snapshot_run_state().empty_groups;
    std::vector<std::string> direct;
    for (auto const& group : empty)
        if (!group.refuses && !std::ranges::count(told, group)) direct.push_back(group.name);
    if (!direct.empty())
        needs_.events.notify_if_page_is_hidden(
            {DesktopNotice::GroupsEmpty, {{"names", fmt::format("{}", fmt::join(direct, ", "))}}});
    needs_.run_state.set<&RunFacts::empty_groups>(std::move(empty));
}

}  // namespace tolmo
