// Starts the core, under the service or as a sidecar, stops it, and brings a changed configuration to it. The
// system proxy is cleared before a stop, unless another core starts at once; setting it after a start is up to the Reconciler.
//
//     TRY(manager.start_core(wait, "the program starts"));   // succeeds without a core if the user must decide
//     TRY(manager.apply_config_to_core(wait));
//     TRY(manager.stop_core(wait, "the program ends"));
//
// The log has a line for each start, stop, restart and reload, with the reason that is given here: grep "core: ".
// In core_manager_start.cpp, _stop.cpp, _apply_config.cpp and _system_proxy.cpp.
#pragma once

#include <atomic>
#include <filesystem>

#include "core/manager/core_update.h"
#include "core/runstate/run_state.h"
#include "ipc/command_failure.h"

namespace tolmo {

class Config;
class CoreLogBuffer;
class Mapping;
class OwnerSessions;
class OwnerWatch;
class PendingFailures;
class PendingNotices;
class ProviderWatch;
class ProxyControl;
enum class ProxyReach : std::uint8_t;
class RuntimeGenerator;
class ChosenNodes;
class ServiceClient;
class ServiceCore;
class ServiceFiles;
class ServiceMode;
struct ServiceSetup;
class Sidecar;
class Span;
namespace corelink {
class Mihomo;
}

// Two equal stamps mean that the same core runs, and that nothing has been done to its configuration in between.
struct CoreStamp {
    Readiness readiness;
    std::uint64_t configuration_orders = 0;
    bool operator==(CoreStamp const&) const = default;
};

// What a start does if the service runs a core for another owner: another user, or another data folder of this one. Only
// the user's own order to start a core replaces that.
enum class OthersCore : std::uint8_t { Stays, IsReplaced };

struct CoreOfAnotherOwner {
    static std::string message() {
        return "the service has an active or recovering core session of another owner";
    }
};

// Whether a start has failed because the core goes on without an answer. With the same configuration, another one mostly
// takes as long, unless the machine was too busy.
bool is_unanswering(Failure const& start);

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
        OwnerWatch& owner_watch;
        ServiceCore& service_core;
        ServiceFiles& service_files;
        ProxyControl& proxy;
        ChosenNodes& chosen_nodes;
        ProviderWatch& providers;
        PageEvents& events;
        PendingFailures& failures;
        PendingNotices& notices;
        std::atomic<bool> const& exiting;  // while it is set, no core is started
    };
    explicit CoreManager(Needs needs) : needs_(needs) {}

    // These take the lifecycle lock.
    Result<> start_core(Wait const& wait, std::string_view reason, OthersCore others = OthersCore::Stays);
    // If the proxy can't be cleared, the core runs on.
    Result<> stop_core(Wait const& wait, std::string_view reason);
    // For the end of the session, which can't be called off. The proxy is left to the caller.
    Result<> stop_core_leaving_proxy(Wait const& wait);
    // Within a change.
    Result<> restart_core_inner(Wait const& wait, std::string_view reason,
                                OthersCore others = OthersCore::Stays);
    // Installs, repairs or removes the companion service. The core runs on until that has succeeded, so it survives a
    // refused password; only an installation leaves a sidecar running even then.
    Result<> change_service(ServiceSetup& setup, Wait const& wait);
    // What the core was given last, if one runs.
    std::optional<Mapping> running_config() const;
    // What it takes for the core to go over to the latest runtime configuration. All but a patch must have been checked.
    Result<CoreUpdate> needed_update() const;
    // The core goes over to it, in the way that disturbs its traffic least. Without a core, one is started.
    // More than that is needed where the core is to read something else anew.
    Result<> apply_config_to_core(Wait const& wait, NeededUpdate const& at_least = {});
    // For a change of the core's file, or of one that it names. The service's core has copies of them. Calls that wait
    // for each other share one request to the service.
    Result<> update_services_copy(Wait const& wait);
    // The desktop follows the latest proxy settings. Turning it on needs a core that is ready.
    Result<> apply_proxy_settings(ProxyReach reach, Wait const& wait,
                                  FailedOperation operation = FailedOperation::SystemProxyRestore);

    // For the end of a change. Without a core the proxy is off, whatever the settings ask for.
    Result<> follow_proxy_setting(Wait const& wait);

    bool core_is_ready() const;
    // Whether the service that didn't answer can run the next core.
    bool service_is_back(Wait const& wait);
    // Before a restart that the user has asked for: the reason for the refusal may have passed.
    void ask_refusing_service_again(Wait const& wait);
    // Whether there is no core since the service hasn't answered.
    bool misses_service() const;
    void note_silent_service(Wait const& wait);
    // Whether the missed service is ready now, so that a start is worth while. Says so once.
    bool missed_service_has_come(Wait const& wait);
    CoreStamp core_stamp() const;
    // Waits a moment for a core that has just started. It runs on without a port that it can't open.
    Result<> check_mixed_port_is_open(Wait const& wait) const;
    // Whether it is known that the core runs with this. An order without an answer leaves that open.
    bool runs_with(Mapping const& config) const { return core_is_ready() && was_given_last(config); }
    // Whether the latest start has been in vain, since the core didn't answer with this configuration.
    bool was_unanswering_with(Mapping const& config) const {
        return !core_is_ready() && was_given_last(config);
    }
    // Patches the core, and the runtime draft with it.
    Result<> patch_core(Mapping const& patch, Wait const& wait);
    // Takes back what another program has changed about the core.
    Result<> restore_settings(Mapping const& settings, Wait const& wait);

    // For the end of the program: leaves the desktop's proxy alone, and ends the core's process itself if the companion
    // service doesn't answer soon. The service carries the stop out once it wakes.
    Result<> end_core(Wait const& wait);

    // For callers that hold the lock already.
    Result<> start_core_while_locked(LifecycleLock::Held const& held, Wait const& wait, OthersCore others);
    Result<> stop_core_while_locked(LifecycleLock::Held const& held, Wait const& wait);
    // Fails with CoreOfAnotherOwner.
    Result<> check_no_other_owner_has_core(Wait const& wait);
    // Whether a sidecar may start now, with a failure that is fit for the user.
    Result<> check_sidecar_handoff_allowed(Wait const& wait);

    // Once the program is exiting: a start that waits for the service or the sidecar gives up, and so frees its
    // locks.
    void end_start_wait();

private:
    enum class StartDecision : std::uint8_t { Service, Sidecar, Wait };

    StartDecision resolve_service_availability(Wait const& wait);
    void wait_for_service_if_needed(Wait const& wait);
    Result<> run_until_exit(std::function<Result<>(Wait const&)> const& step, Wait const& wait);
    Result<> start_by_decision(LifecycleLock::Held const& held, OthersCore others, Span& span,
                               Wait const& wait);
    Result<> start_sidecar(LifecycleLock::Held const& held, Wait const& wait);
    Result<> start_by_service_or_fall_back(LifecycleLock::Held const& held, Wait const& wait);
    Result<> start_by_service(LifecycleLock::Held const& held, Wait const& wait);
    Result<> start_core_by_service_with_config(LifecycleLock::Held const& held,
                                               std::filesystem::path const& file, Wait const& wait);
    Result<> fall_back_if_service_is_faulty(LifecycleLock::Held const& held, Wait const& wait);
    Result<> start_sidecar_fallback(LifecycleLock::Held const& held, ServiceHealth const& health,
                                    Wait const& wait);
    Result<> apply_proxy_after_start(LifecycleLock::Held const& held, ProxyReach reach, Wait const& wait,
                                     FailedOperation operation);

    Result<> stop_core_for_next(LifecycleLock::Held const& held, Wait const& wait);
    Result<> stop_current_core(LifecycleLock::Held const& held, Wait const& wait);

    std::string_view selected_build() const;
    bool was_given_last(Mapping const& config) const;
    void record_running_config();
    Result<> update_or_start_core(NeededUpdate const& at_least, Wait const& wait);
    NeededUpdate choose_update(Mapping const& next) const;
    bool has_old_geo_data() const;
    Result<> use_latest_geo_data();
    bool tun_device_is_busy(Mapping const& config, Wait const& wait) const;
    bool try_patch(Mapping const& patch, Wait const& wait);
    Result<> reload_core(Mapping const& next, std::filesystem::path const& file, Wait const& wait);
    Result<> reload_running_core(Wait const& wait);
    Duration reload_limit() const;
    bool core_hangs(Wait const& wait) const;
    bool hangs_over_its_groups(Wait const& wait) const;
    bool loads_lists_for_long(Wait const& wait) const;
    bool keeps_wireguard_tunnel(Mapping const& running, Mapping const& next, Wait const& wait) const;
    Result<> reload_unless_core_hangs(Wait const& wait);
    Result<> reload_or_restart(Wait const& wait);
    Result<> check_service_answers(Wait const& wait) const;
    Result<> hand_over_before_restart(LifecycleLock::Held const& held, Wait const& wait);
    Result<> apply_config_by_service(std::filesystem::path const& file, Wait const& wait);
    Result<> replace_core_by_service(LifecycleLock::Held const& held, std::filesystem::path const& file,
                                     Wait const& wait);

    // The core needs this long to download its providers.
    static constexpr auto provider_sync_delay = std::chrono::seconds(15);

    // What the core has taken last from here. With another stamp it may run with something else by now.
    struct TakenConfig {
        std::optional<Mapping> config;
        std::string build;  // of the core
        CoreStamp stamp;
    };
    TakenConfig taken_config() const;

    // The core's mixed port when it was last seen open. Until the core gets another order, connecting tells enough.
    struct OpenPort {
        CoreStamp stamp;
        std::uint16_t number = 0;
    };

    Needs const needs_;
    mutable std::mutex mutex_;
    std::shared_ptr<Wait const> start_wait_;          // of the latest start that had to wait
    std::atomic<bool> service_has_not_come_ = false;  // although a start has waited for it
    TakenConfig taken_;
    std::string geo_data_at_start_;  // of the core
    mutable OpenPort open_port_;
    std::atomic<std::uint64_t> copies_wanted_ = 0;  // how often update_services_copy() has been called
    std::uint64_t copies_made_ = 0;  // up to which call the service has them; under the lifecycle lock
};

}  // namespace tolmo
