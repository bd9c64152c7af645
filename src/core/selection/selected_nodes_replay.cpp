#include "core/selection/selected_nodes_replay.h"

#include "base/files.h"
#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-task/retry.h"
#include "config/profile_list.h"
#include "core/notify/page_events.h"
#include "core/selection/core_nodes.h"
#include "data/json.h"

namespace tolmo {

using namespace std::chrono_literals;

namespace {

constexpr auto category = LogCategory::Config;
constexpr auto longest_wait = 3s;
constexpr auto between_reports = 1s;

// One run. `current_` ends when the request is replaced or withdrawn.
class Activation {
public:
    Activation(SelectedNodesReplay::Needs const& needs, SelectedNodesReplay::Look& last, Wait const& current)
        : needs_(needs), last_(last), current_(current) {}

    Result<> activate_selected_nodes(SelectedNodesRequest request) {
        auto const profiles = needs_.config.profiles.data();
        if (!profiles->current) return {};
        uid_ = *profiles->current;
        selected_ = TRY(profiles->get_item(uid_).context("failed to get current profile"))
                        ->selected.value_or(Selected());
        core_ = needs_.run_state.readiness();
        knows_core_ = !request.is_other_profile && !request.repeats_choices && last_.profile == uid_ &&
                      last_.core == core_;
        if (!knows_core_) last_ = {};  // this run may be ended before it has given the core everything

        // Such a core has none of the profile's groups.
        auto const problem = needs_.config.runtime.latest()->profile_problem;
        if (problem && problem->kind != ProfileProblemKind::UpdateRefused) {
            announce();
            return {};
        }
        if (needs_.config.core_config.latest()->get_mode() == "global") move_global_off_default();
        choose_default_nodes(request.is_other_profile);
        if (selected_.empty() || are_in_place()) {
            announce();
            end_look({}, nullptr);
            return {};
        }
        auto const groups = wait_for_loaded_groups();
        if (!groups) return {};
        auto plan = apply_plan(nullptr, *groups);
        announce();
        auto newest = *groups;
        if (!knows_core_ && plan_needs_confirmation(selected_, *groups)) {
            request.completion.reset();  // what may be gone for good holds up nobody
            auto confirmed = wait_for_late_nodes();
            if (!confirmed) return {};
            newest = confirmed.take();
            plan = apply_plan(&*groups, newest);
        }
        end_look(std::move(plan.lost), &newest);
        return request.is_other_profile ? write_repair(plan) : Result<>();
    }

private:
    using Selected = std::vector<PrfSelected>;
    using Defaults = SelectedNodesReplay::Defaults;

    void announce() const {
        if (current_.ended() || (knows_core_ && in_use_.empty())) return;
        needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
        for (auto const& [group, node] : in_use_) needs_.show_choice(group, node);
    }

    void move_global_off_default() {
        auto const moved = tolmo::move_global_off_default(needs_.config, needs_.core, current_);
        if (moved && *moved)
            in_use_["GLOBAL"] = **moved;
        else if (!moved && !current_.ended())
            log_warn(category, "failed to move GLOBAL off its default: {}", moved.failure().full());
    }

    // Whether the groups use their remembered nodes already. Usually they do, since the core remembers them too. A core
    // that has just started has no groups for some milliseconds.
    bool are_in_place() {
        return std::ranges::all_of(selected_, [&](PrfSelected const& record) {
            if (!record.name || !record.now) return false;
            std::optional<corelink::Proxy> group;
            retry_until_done({.attempts = 15, .delay = 20ms}, current_, [&] {
                if (auto found = needs_.core.get_group_by_name(record.name->str(), current_)) group = *found;
                return group || has_groups();
            });
            if (!group || (group->fixed ? group->fixed : group->now) != record.now) return false;
            if (!has_member(*group, record.now)) return false;  // a fixed node stays so without being there
            if (group->now && !knows_core_) in_use_[*record.name] = *group->now;
            return true;
        });
    }

    bool has_groups() const {
        auto const open = needs_.core.get_open_listeners(current_);
        return open && open->tun != corelink::TunState::Starting;  // the core sets up TUN after its groups
    }

    // A core that has just started may also answer with an empty list of groups at first.
    Result<corelink::Proxies> wait_for_loaded_groups() const {
        auto groups = wait_for_core_groups(needs_.core, current_);
        retry_until_done({.attempts = 20, .delay = 50ms}, current_, [&] {
            if (!groups || !groups->proxies.empty()) return true;
            groups = wait_for_core_groups(needs_.core, current_);
            return false;
        });
        return groups;
    }

    // In the groups in which nobody has chosen. What the core remembers for one may be a choice made in another profile,
    // or a default that has been another: the core keeps what it is told here like a user's choice.
    void choose_default_nodes(bool is_other_profile) {
        auto const runtime = needs_.config.runtime.latest();
        auto const config = runtime->config.value_or(Mapping());
        Defaults now{needs_.run_state.get_running_mode(), uid_, default_nodes(config)};
        auto const before = read_json<Defaults>(read_text(needs_.defaults_file).value_or(""));
        is_other_profile |= before && (before->profile != uid_ || before->core != now.core);
        if (!is_other_profile && before && *before == now) return;
        if (is_other_profile || before) {
            wait_until_core_has_loaded(config);
            auto const groups = wait_for_loaded_groups();
            if (!groups) return;
            for (auto const& [name, node] : choices_of_other_profiles(selected_, now.nodes, *groups)) {
                if (current_.ended()) return;
                // In the same profile, any node but the former default was chosen in a panel, and stays.
                if (is_other_profile ||
                    (node && uses_default(name, *groups->proxies.find(name), before->nodes)))
                    reset_choice(name, node);
            }
            now.nodes = defaults_in_use(std::move(now.nodes), *groups);
        }
        (void)save_file_atomically(needs_.defaults_file, write_json(now), {.lasting = false}).ok();
    }

    // One that has just started puts its choices back only after it has loaded the providers, and carries no traffic before.
    void wait_until_core_has_loaded(Mapping const& config) {
        if (config["geo-update-interval"].untagged() == Value(0)) return;  // it can't be told then
        retry_until_done({.attempts = 450, .delay = 100ms}, current_,
                         [&] { return needs_.core.has_loaded(current_).value_or(false); });
    }

    void reset_choice(Text const& group, std::optional<Text> const& node) {
        auto const done = node ? select_group_node_with_timeout(needs_.core, group, *node, current_)
                               : needs_.core.unfixed_proxy(group, current_);
        if (!done)
            log_warn(category, "{}", done.failure().full());
        else if (node)
            in_use_[group] = *node;
        else if (auto const free = needs_.core.get_group_by_name(group, current_); free && free->now)
            in_use_[group] = *free->now;
    }

    SelectedNodesPlan apply_plan(corelink::Proxies const* earlier, corelink::Proxies const& newest) {
        auto plan = build_selected_nodes_plan(selected_, earlier, newest);
        // Another choice in a core that had the user's node before was made in a panel, and stays.
        if (knows_core_)
            std::erase_if(plan.activations,
                          [&](NodeActivation const& one) { return !last_.incomplete.contains(one.group); });
        log_debug(category, "{} selected nodes activation plan: {}", earlier ? "confirmed" : "immediate",
                  debug_text(plan));
        if (apply_node_activations(plan) > 0 && earlier) announce();
        return plan;
    }

    // Those that come later still, since the core couldn't download them before, have ProviderWatch ask for another run.
    Result<corelink::Proxies> wait_for_late_nodes() {
        if (!sleep_for(between_reports, current_)) return current_.failure();
        wait_until_core_has_loaded(needs_.config.runtime.latest()->config.value_or(Mapping()));
        return wait_for_core_groups(needs_.core, current_);
    }

    // `groups` is null if all have their nodes.
    void end_look(std::vector<LostNode> lost, corelink::Proxies const* groups) {
        if (current_.ended()) return;
        // It decides over nothing in the other modes.
        if (needs_.config.core_config.latest()->get_mode() != "global")
            std::erase_if(lost, [](LostNode const& one) { return one.group == "GLOBAL"; });
        // Not all may be read.
        std::ranges::stable_partition(lost, [](LostNode const& one) { return one.used == "DIRECT"; });
        if (lost != needs_.run_state.snapshot_run_state().lost_nodes)
            for (auto const& [group, node, used] : lost)
                log_warn(category, "the group {} has no node {} any more and uses {}", group, node, used);
        needs_.run_state.set_lost_nodes(std::move(lost));
        last_ = {uid_, core_, {}};
        if (!groups) return;
        for (auto const& record : selected_)
            if (auto const* group = groups->proxies.find(record.name.value_or(""));
                record.name && !(group && has_member(*group, record.now)))
                last_.incomplete.insert(*record.name);
    }

    // Returns how many the core accepted.
    std::size_t apply_node_activations(SelectedNodesPlan const& plan) {
        std::size_t count = 0;
        for (auto const& one : plan.activations) {
            if (current_.ended() || !activation_not_yet_applied(applied_, one)) continue;
            auto const chosen = select_group_node_with_timeout(needs_.core, one.group, one.node, current_);
            if (current_.ended()) break;
            if (!chosen) {
                log_error(category, "{}", chosen.failure().full());
                continue;
            }
            log_info(category, "Selected node for proxy: {}, node: {}", one.group, one.node);
            applied_[one.group] = in_use_[one.group] = one.node;
            ++count;
        }
        return count;
    }

    Result<> write_repair(SelectedNodesPlan const& plan) {
        if (plan.repaired_count == 0) return {};
        log_info(category, "repairing {} invalid selected node record(s) for profile {}", plan.repaired_count,
                 uid_);
        bool const changed =
            TRY(edit_profiles(needs_.config, current_, [&](IProfiles& profiles) -> Result<bool> {
                if (current_.ended() || profiles.current != uid_) return false;
                auto* item = profiles.edit_item(uid_);
                if (!item) return fail("failed to find the profile item \"uid:{}\"", uid_);
                auto const now = item->selected.value_or(Selected());
                auto same = [](auto const& a, auto const& b) { return a.name == b.name && a.now == b.now; };
                if (!std::ranges::equal(now, selected_, same)) return false;  // the user has chosen meanwhile
                item->selected = plan.selected.empty() ? std::nullopt : std::optional(plan.selected);
                return true;
            }));
        if (changed) needs_.events.announce_refresh(TolmoEvent::RefreshProfiles);
        return {};
    }

    SelectedNodesReplay::Needs const& needs_;
    SelectedNodesReplay::Look& last_;
    Wait const& current_;
    Readiness core_;
    bool knows_core_ = false;  // it has been given the profile's choices before
    Text uid_;
    Selected selected_;
    AppliedActivations applied_;
    std::map<Text, Text> in_use_;  // nodes by their groups, as far as this run knows
};

}  // namespace

SelectedNodesReplay::SelectedNodesReplay(Needs needs)
    : needs_(std::move(needs)), worker_("selected-nodes", [this](Wait const& wait) {
          while (auto taken = needs_.activator.take(wait)) {
              if (!run_contained([&] { run_selected_nodes_job(std::move(taken->value), *taken->current); }))
                  log_error(category, "selected nodes activation panicked");
              needs_.activator.finish(*taken->current);
          }
      }) {}

void SelectedNodesReplay::run_selected_nodes_job(SelectedNodesRequest request, Wait const& current) {
    log_debug(category, "starting activating selected nodes");
    auto const activated =
        Activation(needs_, last_look_, current).activate_selected_nodes(std::move(request));
    if (current.ended()) return;
    if (!activated) {
        log_error(category, "failed to activate selected nodes: {}", activated.failure().full());
        needs_.events.announce_refresh(TolmoEvent::RefreshBrask);
    }
    log_debug(category, "activating selected nodes done!");
}

void SelectedNodesReplay::activate_selected_nodes_with_timeout(Wait const& wait) {
    auto const until_done = std::make_shared<Wait const>(wait);
    // The request may outlive this call.
    auto wake = [waiting = std::weak_ptr(until_done)](void const*) {
        if (auto const still = waiting.lock()) still->stop();
    };
    needs_.activator.submit(
        {.is_other_profile = false, .completion = std::shared_ptr<void const>(this, wake)});
    if (sleep_for(longest_wait, *until_done))
        log_warn(category, "starting without having put the selected nodes back yet; still trying");
}

void SelectedNodesReplay::restore_selected_nodes_after_start(Wait const& wait) {
    if (!is_skipped_) activate_selected_nodes_with_timeout(wait);
}

void SelectedNodesReplay::check_lost_nodes() {
    if (!needs_.run_state.snapshot_run_state().lost_nodes.empty())
        needs_.activator.submit({.is_other_profile = false});
}

SelectedNodesReplay::Skip SelectedNodesReplay::skip_selected_nodes_activation() {
    needs_.activator.interrupt();
    is_skipped_ = true;
    return Skip(this);
}

}  // namespace tolmo
