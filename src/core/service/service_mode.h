// The companion service itself, whatever the core does: its health, and installing or removing it.
//
//     if (service.detect_service_health(wait).kind == ServiceHealthKind::NotInstalled)
//         TRY(service.settle_after_service_operation(setup, wait));    // see core/service/privileged_actions.h
//
// All that it finds goes into the run state.
#pragma once

#include "brask-tolmo-service-ipc/client.h"
#include "brask-tolmo-task/retry.h"
#include "core/runstate/run_state.h"
#include "core/service/compatibility.h"
#include "enhance/file_cache.h"

namespace tolmo {

class Config;
struct ServiceSetup;
namespace corelink {
class Mihomo;
}

inline constexpr IpcConfig service_ipc_config{.default_timeout = std::chrono::seconds(1),
                                              .max_retries = 20,
                                              .retry_delay = std::chrono::milliseconds(500)};

// The service has answered, and the run state says why it can't be used.
struct ServiceRejected {
    std::string text;
    std::string message() const { return text; }
};

class ServiceMode {
public:
    struct Needs {
        ServiceClient& client;
        RunState& run_state;
        Config& config;
        corelink::Mihomo& core;
        std::function<void()> refresh_tray;  // must not wait
    };
    explicit ServiceMode(Needs needs) : needs_(std::move(needs)) {}

    // Returns the health that is in effect afterwards: a result that a later change has overtaken is dropped.
    ServiceHealth detect_service_health(Wait const& wait);

    // One probe. Succeeds if the service is ready; no answer leaves the health alone.
    Result<> probe_service_readiness(Wait const& wait);
    // Probes until the service answers. An answer that isn't "ready" ends it at once, as does the service's removal.
    Result<> wait_service_ready(RetryPolicy policy, Wait const& wait);
    // One probe for a service that was unavailable: whether it is ready now. Any other answer leaves the health alone.
    bool is_back(Wait const& wait);
    // One probe as a service operation that the page sees; fails unless the service is ready afterwards.
    Result<> refresh_before_start(LifecycleLock::Held const&, Wait const& wait);

    // Lets the installer or uninstaller do its work, and leaves a settled health. Starts and stops no core. A
    // failure may hold an InstallationVerificationError.
    Result<> settle_after_service_operation(ServiceSetup& setup, Wait const& wait);

    // Whether a reinstallation would replace the service's copy of the selected core by another one.
    bool core_has_update();

    // Whether the service runs a core for another user, or for another data folder of this one.
    bool runs_core_of_another_owner(Wait const& wait);
    // Whether the core that the service runs for this user is what listens on that mixed port.
    bool core_holds_port(std::uint16_t port, Wait const& wait);

private:
    Result<ServiceProbeReport> probe_service_installation(Wait const& wait);
    Result<> record_service_probe(ServiceProbeReport const& report);
    ServiceHealth read_service_health(Wait const& wait);
    bool has_installed_selected_core(Failure const& failure) const;
    Result<> carry_out_service_classification(ServiceSetup& setup, Wait const& wait);
    Result<> wait_for_service_ipc(Wait const& wait);
    Result<bool> check_port_owner(std::uint16_t port, Wait const& wait);

    bool has_update(Result<std::filesystem::path> const& file, std::string_view installed_sha256);

    Needs const needs_;
    FileCache<std::string> digests_{8};  // of the programs that a reinstallation would install
};

}  // namespace tolmo
