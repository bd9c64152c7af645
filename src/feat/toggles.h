// The two switches that the tray and the hotkeys flip. Each is a settings patch; a failure is logged.
//
//     if (auto is_on = toggles.toggle_system_proxy(wait)) …
#pragma once

#include "base/wait.h"

namespace tolmo {

class Config;
class ConfigPatcher;
class PageEvents;
class PendingFailures;
class Shell;
namespace corelink {
class Mihomo;
}

class Toggles {
public:
    struct Needs {
        Shell& shell;
        PageEvents& events;
        PendingFailures& failures;
        Config& config;
        corelink::Mihomo& core;
        ConfigPatcher& patcher;
    };
    explicit Toggles(Needs needs) : needs_(needs) {}

    // Returns the new state, or nothing if the change failed.
    std::optional<bool> toggle_system_proxy(Wait const& wait);
    // Returns the state reached: the old one after a failure, and off if TUN mode can't work.
    bool toggle_tun_mode(Wait const& wait);

private:
    Needs const needs_;
};

}  // namespace tolmo
