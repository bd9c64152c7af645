// Makes the core's groups use the nodes that the user has chosen, as the current profile remembers them. The list of
// profiles says which node a group shall have; the core is only told.
//
//     TRY(chosen_nodes.choose(wait, "Auto", "Tokyo"));
//     …
//     chosen_nodes.put_in_place(wait);      // once the core may have loaded a configuration
//
// Most groups begin with the right node, as the core's file names it (brask-tolmo-config-render/chosen_nodes.h). The others
// are told after each load. What the user chooses in a panel is kept as soon as it is noticed. A node that the profile no
// longer has stays chosen: the run state names it, and it is used again once it is back.
#pragma once

#include <functional>
#include <map>

#include "brask-tolmo-task/triggered_task.h"
#include "config/config.h"
#include "core/runstate/health.h"
#include "corelink/proxy.h"

namespace tolmo {

class OpenConnections;
struct LostNode;
class PageEvents;
class RunState;
class ThreadPool;
namespace corelink {
class Mihomo;
}

class ChosenNodes {
public:
    struct Needs {
        Config& config;
        corelink::Mihomo const& core;
        RunState& run_state;
        PageEvents& events;
        OpenConnections& connections;
        ThreadPool& pool;
        // For the tray, which needn't ask the core for all nodes because of these. Must not wait.
        std::function<void(std::string_view group, std::string_view node)> show_choice;
        std::function<void()> on_silent_groups;  // must not wait either
    };
    explicit ChosenNodes(Needs needs);

    // Without a node, the group chooses by itself again. While the core restarts, the choice is only remembered, and the
    // core is told once it is there. Fails if the core refuses or drops the node.
    Result<> choose(Wait const& wait, std::string const& group, std::string const& node);
    // For a choice that the core has been told already.
    Result<> save_chosen_node(Wait const& wait, std::string const& group, std::string const& node);
    // The groups that use another node because the chosen one is gone go on with that, also once the latter is back. Those
    // that choose by themselves do so again. What connects directly stays lost: the user may not want that.
    Result<> keep_used_nodes(Wait const& wait);

    // Within a change. Costs nothing if the core has loaded nothing since.
    void put_in_place(Wait const& wait);
    // Before the core loads another configuration, or ends.
    void keep_choices_of_panels(Wait const& wait);

    // For when the groups may have changed without a load: nodes come and go with providers. Never waits.
    void look_soon() { look_.trigger(); }
    // The list of profiles has been replaced, so one of the same id may be another.
    void forget_profile();

private:
    using Edits = Layer<IProfiles>::EditLock::Held;

    // What the groups have been told about.
    struct Load {
        Text profile;
        Readiness core;
        std::uint64_t number = 0;
        bool operator==(Load const&) const = default;
    };
    Load current_load() const;
    // The core gives its nodes new ids with each load, also with one that a panel has ordered.
    Text id_of_load(Wait const& wait) const;
    bool core_has_loaded(Wait const& wait) const;

    void look(Wait const& wait);
    void test_dropped_nodes(Wait const& wait) const;
    // Returns the groups as they are now, unless the core has none of the profile or is silent.
    std::optional<corelink::Groups> tell_groups(Edits const&, Wait const& wait);
    bool has_dropped(corelink::Proxy const& group, Text const& node, Wait const& wait) const;
    Result<> tell(std::string_view group, std::string_view node, Wait const& wait) const;
    bool is_fallback(std::string_view group) const;
    Result<> check_is_kept(std::string const& group, std::string const& node, Wait const& wait) const;
    Text profile_in_core(Wait const& wait) const;
    bool remember(IProfiles& profiles, Text const& profile, std::string_view group,
                  std::string_view node) const;
    std::vector<LostNode> find_lost(corelink::Groups const& groups) const;
    void report_lost_nodes(corelink::Groups const& groups);
    void report_empty_groups(corelink::Groups const& groups, Wait const& wait);

    Needs const needs_;
    // The lock for edits of the list of profiles guards these too, and is held while the core is told. So the core never
    // ends with another node than the list.
    Load told_for_;
    Text told_id_;
    std::map<Text, Text> told_;  // nodes by their groups; empty for one that chooses by itself
    TriggeredTask look_;
};

}  // namespace tolmo
