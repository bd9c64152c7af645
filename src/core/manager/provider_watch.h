// Follows the core while it loads its providers. Until it has tried them all, it refuses new connections: if a server
// stays silent, for 20 seconds and more. RunState says so meanwhile.
//
//     providers.on_core_started();          // or, around a reload:
//     providers.on_reload_began();
//     providers.on_reload_ended();
//
// Groups whose providers could not be loaded connect directly. If there are any, the run state names the missing providers
// and says why, and a desktop notification tells of each, once until it has been loaded. As soon as the core's log tells of
// its nodes, the groups get them, and tray and page are refreshed. Every minute the chosen nodes are looked at, since the core
// updates its providers by itself, and also after each change of the network, since Fallback groups drop nodes in an outage.
//
// The run state also names missing lists of rules that would send something through a node.
#pragma once

#include "brask-tolmo-task/watch_task.h"
#include "core/runstate/health.h"
#include "http/websocket.h"

namespace tolmo {

class Config;
class CoreLogBuffer;
class DashboardDownload;
class PageEvents;
class RunState;
class ServiceCore;
class ChosenNodes;
namespace corelink {
class Mihomo;
}

// The longest that the core can take to load the providers of this configuration.
Duration longest_provider_load(Mapping const& runtime);

class ProviderWatch {
public:
    struct Needs {
        Config& config;
        RunState& run_state;
        corelink::Mihomo const& core;
        CoreLogBuffer& output;  // of a core that the program itself runs
        ServiceCore& service_core;
        PageEvents& events;
        DashboardDownload& dashboard;
        ChosenNodes& chosen_nodes;
        std::function<void()> refresh_tray;  // must not wait
    };
    explicit ProviderWatch(Needs needs);

    // These never wait.
    void on_core_started() { follow(Phase::Loading); }
    void on_reload_began() { follow(Phase::Reloading); }
    void on_reload_ended() { follow(Phase::Loading); }
    void on_list_updated();  // because the user has asked for it

private:
    enum class Phase : std::uint8_t { Reloading, Loading };
    struct Load {
        Phase phase;
        Readiness core;
    };
    struct Provider {
        bool has_nodes;  // or else rules
        std::string name;
        Value source;  // address or file: another profile may use the name too
        bool operator==(Provider const&) const = default;
    };

    void follow(Phase phase);
    void run(Load const& load, Wait const& current);
    bool wait_until_loaded(Readiness core, Wait const& current) const;
    std::optional<http::WebSocket> open_log(Wait const& current) const;
    void follow_nodes(Readiness core, std::vector<Provider> const& providers, std::vector<Provider> missing,
                      std::optional<http::WebSocket> log, Wait const& current);
    static bool wait_for_list(http::WebSocket& log, Wait const& wait);
    std::vector<Provider> find_providers() const;
    std::vector<Provider> find_missing(std::vector<Provider> const& providers, Wait const& wait);
    void tell_of_missing(std::vector<Provider> missing, Wait const& wait);

    Needs const needs_;
    struct Told {
        Provider provider;
        std::string reason;  // the last one that the core has given
    };
    std::vector<Told> told_;  // for the task alone
    WatchTask<Load> watch_;
};

}  // namespace tolmo
