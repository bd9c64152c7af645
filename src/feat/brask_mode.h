// How the core decides which way a connection takes: by "rule", "global" or "direct".
//
//     TRY(mode.change_brask_mode(wait, "global"));
#pragma once

#include "core/notify/page_events.h"
#include "core/selection/selected_nodes_activator.h"
#include "corelink/mihomo.h"

namespace tolmo {

class Changes;
class Config;
class CoreManager;
class Tray;

class BraskMode {
public:
    struct Needs {
        Config& config;
        corelink::Mihomo const& core;
        Changes& changes;
        CoreManager& manager;
        SelectedNodesActivator& activator;
        PageEvents& events;
        Tray& tray;
        ThreadPool& pool;
    };
    explicit BraskMode(Needs needs) : needs_(needs), tasks_(needs.pool) {}

    // Waits for a running update, switches the core, and stores the mode once the core has accepted it. What
    // fails after that is logged.
    Result<> change_brask_mode(Wait const& wait, std::string const& mode);

private:
    Needs const needs_;
    Tasks tasks_;
};

}  // namespace tolmo
