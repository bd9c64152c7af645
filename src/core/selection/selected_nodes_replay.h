// Puts the nodes that the current profile remembers back into the core.
//
//     activator.submit({});                                  // after a profile switch; forgets groups that are gone
//     replay.restore_selected_nodes_after_start(wait);       // waits a little; never changes the profile
//
// Nodes that the profile no longer has are told through RunState, and used again once they are back.
//
// One thread carries out the newest request of the SelectedNodesActivator; a newer one ends the run under way.
#pragma once

#include <atomic>
#include <filesystem>
#include <set>

#include "base/threads.h"
#include "core/runstate/run_state.h"
#include "core/selection/selected_nodes_activator.h"
#include "core/selection/selected_nodes_plan.h"

namespace tolmo {

class Config;
class PageEvents;
namespace corelink {
class Mihomo;
}

class SelectedNodesReplay {
    struct EndSkip {
        void operator()(SelectedNodesReplay* replay) const { replay->is_skipped_ = false; }
    };

public:
    struct Needs {
        Config& config;
        corelink::Mihomo const& core;
        RunState& run_state;
        SelectedNodesActivator& activator;
        PageEvents& events;
        std::filesystem::path defaults_file;
        // For the tray, which needn't ask the core for all nodes because of these. Must not wait.
        std::function<void(std::string_view group, std::string_view node)> show_choice;
    };
    explicit SelectedNodesReplay(Needs needs);

    // Waits at most three seconds. Nodes that the core loads later are chosen then.
    void activate_selected_nodes_with_timeout(Wait const& wait);
    // The same, unless a Skip lives.
    void restore_selected_nodes_after_start(Wait const& wait);

    // For when the user turns to the program: what groups use in place of lost nodes can change without a word. Never
    // waits.
    void check_lost_nodes();

    // Also ends the run under way. A plain flag will do: every start runs under the update guard.
    using Skip = std::unique_ptr<SelectedNodesReplay, EndSkip>;
    Skip skip_selected_nodes_activation();

    // Which profile's default nodes the core was last made to use. A file holds it, since the core remembers its nodes over
    // its end, too. The service's core has a memory of its own.
    struct Defaults {
        RunningMode core{};
        Text profile;
        DefaultNodes nodes;
        bool operator==(Defaults const&) const = default;

        static constexpr Rules rules{.all_defaulted = true};
        static constexpr auto fields =
            std::array{field<&Defaults::core>("core"), field<&Defaults::profile>("profile"),
                       field<&Defaults::nodes>("nodes")};
    };

    // What is known of a core that has been given the profile's choices.
    struct Look {
        Text profile;
        Readiness core;
        std::set<Text> incomplete;  // groups without the node that was chosen
    };

private:
    void run_selected_nodes_job(SelectedNodesRequest request, Wait const& current);

    Needs const needs_;
    std::atomic<bool> is_skipped_ = false;
    Look last_look_;  // for the worker alone
    LoopThread worker_;
};

}  // namespace tolmo
