// How the core decides which way a connection takes: by "rule", "global" or "direct".
//
//     TRY(mode.change_brask_mode(wait, "global"));
#pragma once

#include "core/notify/page_events.h"

namespace tolmo {

class Changes;
class Config;
class CoreManager;
class OpenConnections;
class ChosenNodes;
class Tray;

class BraskMode {
public:
    struct Needs {
        Config& config;
        Changes& changes;
        CoreManager& manager;
        ChosenNodes& chosen_nodes;
        OpenConnections& connections;
        PageEvents& events;
        Tray& tray;
    };
    explicit BraskMode(Needs needs) : needs_(needs) {}

    // Waits for a running update, switches the core, and stores the mode once the core has accepted it. What
    // fails after that is logged.
    Result<> change_brask_mode(Wait const& wait, std::string const& mode);

private:
    Needs const needs_;
};

}  // namespace tolmo
