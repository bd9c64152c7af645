// Starts the core, under the service or as a sidecar, stops it, and brings a changed configuration to it. The
// system proxy is set after every start and cleared before every stop.
//
//     TRY(manager.start_core(wait));                     // succeeds without a core if the user must decide
//     TRY(manager.apply_config_to_core(file, wait));     // under the update guard
//     TRY(manager.stop_core(wait));
//
// In start.cpp, stop.cpp, apply_config.cpp and system_proxy.cpp.
#pragma once

#include <filesystem>

#include "core/runstate/run_state.h"
#include "ipc/command_failure.h"

namespace tolmo {

class Config;
class CoreLogBuffer;
class OwnerSessions;
class PendingFailures;
class PendingNotices;
class ProxyControl;
class RuntimeGenerator;
class SelectedNodesReplay;
class ServiceClient;
class ServiceCore;
class ServiceFiles;
class ServiceMode;
class Sidecar;
namespace corelink {
class Mihomo;
}

class CoreManager {
public:
    struct Needs {
        RunState& run_state;
        Config& config;
        RuntimeGenerator& generator;
        corelink::Mihomo& core;
        CoreLogBuffer& output;
        Sidecar& sidecar;
        ServiceClient& client;
        OwnerSessions& sessions;
        ServiceMode& service;
        ServiceCore& service_core;
        ServiceFiles& service_files;
        ProxyControl& proxy;
        SelectedNodesReplay& replay;
        PageEvents& events;
        PendingFailures& failures;
        PendingNotices& notices;
        std::atomic<bool> const& exiting;  // while it is set, no core is started
    };
    explicit CoreManager(Needs needs) : needs_(needs) {}

    // These take the lifecycle lock.
    Result<> start_core(Wait const& wait);
    // If the proxy can't be cleared, the core runs on.
    Result<> stop_core(Wait const& wait);
    // For the end of the session, which can't be called off. The proxy is left to the caller.
    Result<> stop_core_leaving_proxy(Wait const& wait);
    Result<> restart_core_inner(Wait const& wait);  // the caller holds the update guard
    // The core loads this file while it runs, or is started anew.
    Result<> apply_config_to_core(std::filesystem::path const& file, Wait const& wait);
    // The desktop follows the latest proxy settings. Turning it on needs a core that is ready.
    Result<> apply_proxy_settings(Wait const& wait, FailedOperation operation);

    // For callers that hold the lock already.
    Result<> start_core_inner(LifecycleLock::Held const& held, Wait const& wait);
    Result<> stop_core_while_locked(LifecycleLock::Held const& held, Wait const& wait);
    Result<> apply_proxy_after_start(LifecycleLock::Held const& held, Wait const& wait,
                                     FailedOperation operation = FailedOperation::SystemProxyRestore);
    Result<> roll_back_sidecar_start(LifecycleLock::Held const& held, Wait const& wait);
    // Whether a sidecar may start now, with a failure that is fit for the user.
    Result<> check_sidecar_handoff_allowed(Wait const& wait);

    // Once the program is exiting: a start that waits for the service or the sidecar gives up, and so frees its
    // locks.
    void end_start_wait();

private:
    enum class StartDecision : std::uint8_t { Service, Sidecar, Wait };

    StartDecision resolve_service_availability(Wait const& wait);
    void wait_for_service_if_tun_needs_it(Wait const& wait);
    Result<> run_until_exit(std::function<Result<>(Wait const&)> const& step, Wait const& wait);
    Result<> start_sidecar(LifecycleLock::Held const& held, Wait const& wait);
    Result<> start_by_service_or_fall_back(LifecycleLock::Held const& held, Wait const& wait);
    Result<> start_by_service(LifecycleLock::Held const& held, Wait const& wait);
    Result<> start_core_by_service_with_config(LifecycleLock::Held const& held,
                                               std::filesystem::path const& file, Wait const& wait);
    Result<> fall_back_if_service_is_faulty(LifecycleLock::Held const& held, Wait const& wait);
    Result<> start_sidecar_fallback(LifecycleLock::Held const& held, Failure const& cause, Wait const& wait);
    void stop_guard_and_mark_not_running(LifecycleLock::Held const& held, Wait const& wait);
    bool core_is_ready() const;

    Result<> stop_current_core(LifecycleLock::Held const& held, Wait const& wait);

    Result<> reload_or_restart(std::string const& file, Wait const& wait);
    Result<> apply_config_by_service(LifecycleLock::Held const& held, std::filesystem::path const& file,
                                     Wait const& wait);
    Result<> replace_core_by_service(LifecycleLock::Held const& held, std::filesystem::path const& file,
                                     Wait const& wait);

    // The core needs this long to download its providers.
    static constexpr auto provider_sync_delay = std::chrono::seconds(15);

    Needs const needs_;
    std::mutex mutex_;
    std::shared_ptr<Wait const> start_wait_;  // of the latest start that had to wait
};

}  // namespace tolmo
