// The two switches that the tray and the hotkeys flip. Each is a settings patch. The page is told of a failure, and if
// it isn't shown, a desktop notification tells.
//
//     if (auto is_on = toggles.toggle_system_proxy(wait)) …
#pragma once

#include "base/wait.h"

namespace tolmo {

class Config;
class ConfigPatcher;
class OutageNotices;
class PageEvents;
class PendingFailures;
class RunState;
namespace corelink {
class Mihomo;
}

class Toggles {
public:
    struct Needs {
        Config& config;
        corelink::Mihomo& core;
        ConfigPatcher& patcher;
        PendingFailures& failures;
        PageEvents& events;
        OutageNotices& outages;
        RunState const& run_state;
    };
    explicit Toggles(Needs needs) : needs_(needs) {}

    // These return the new state, or nothing if the old one holds on. TUN mode that can't work is told of by the
    // Reconciler.
    std::optional<bool> toggle_system_proxy(Wait const& wait);
    std::optional<bool> toggle_tun_mode(Wait const& wait);

private:
    Needs const needs_;
};

}  // namespace tolmo
