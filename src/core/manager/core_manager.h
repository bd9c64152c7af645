// Starts and stops the core, and brings a changed configuration to it.
//
//     TRY(manager.start_core(wait));
//     TRY(manager.apply_config_to_core(file, wait));     // under the update guard
//     TRY(manager.stop_core(wait));
#pragma once

#include <filesystem>

#include "core/manager/sidecar.h"
#include "ipc/command_failure.h"

namespace tolmo {

class PendingFailures;
class ProxyControl;

class CoreManager {
public:
    struct Needs {
        RunState& run_state;
        Sidecar& sidecar;
        corelink::Mihomo const& core;
        Config& config;
        ProxyControl& proxy;
        PageEvents& events;
        PendingFailures& failures;
    };
    explicit CoreManager(Needs needs) : needs_(needs) {}

    // These five take the lifecycle lock.
    Result<> start_core(Wait const& wait);
    Result<> stop_core(Wait const& wait);
    Result<> restart_core_inner(Wait const& wait);  // the caller holds the update guard
    // The core loads this file while it runs, or is started anew.
    Result<> apply_config_to_core(std::filesystem::path const& file, Wait const& wait);
    // The desktop follows the latest proxy settings. Turning it on needs a core that is ready.
    Result<> apply_proxy_settings(Wait const& wait, FailedOperation operation);

    Result<> start_core_inner(LifecycleLock::Held const& held, Wait const& wait);
    Result<> stop_core_while_locked(LifecycleLock::Held const& held, Wait const& wait);
    Result<> apply_proxy_after_start(LifecycleLock::Held const& held, Wait const& wait,
                                     FailedOperation operation = FailedOperation::SystemProxyRestore);

private:
    Needs const needs_;
};

}  // namespace tolmo
