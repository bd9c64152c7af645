// The two switches that the tray and the hotkeys flip. Each is a settings patch; a failure is logged.
//
//     if (auto is_on = toggles.toggle_system_proxy(wait)) …
#pragma once

#include "base/wait.h"

namespace tolmo {

class Config;
class ConfigPatcher;
class Shell;
namespace corelink {
class Mihomo;
}

class Toggles {
public:
    struct Needs {
        Shell& shell;
        Config& config;
        corelink::Mihomo& core;
        ConfigPatcher& patcher;
    };
    explicit Toggles(Needs needs) : needs_(needs) {}

    // These return the state reached, or nothing if the change failed. TUN mode may be off again, if it can't work.
    std::optional<bool> toggle_system_proxy(Wait const& wait);
    std::optional<bool> toggle_tun_mode(Wait const& wait);

private:
    Needs const needs_;
};

}  // namespace tolmo
