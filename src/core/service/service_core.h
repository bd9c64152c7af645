// The core under the companion service; the counterpart of Sidecar.
//
//     TRY(service_core.ensure_service_and_start_core(held, runtime_file, wait));
//     auto attempt = service_core.stage_runtime_by_service(held, runtime_file, wait);
//     TRY(service_core.stop_core_by_service(held, wait));
//
// A start makes this program the core's owner, and the core is watched from then on (owner_watch.h). Setting
// the running mode after a start or a stop is up to the caller.
#pragma once

#include <filesystem>

#include "core/service/compatibility.h"
#include "core/service/owner_watch.h"
#include "tracing-marlow/rotating_file.h"

namespace tolmo {

class Config;
class CoreLogBuffer;
class PendingNotices;
class ServiceMode;

struct ServiceStartRefusal {
    std::uint16_t code = 0;  // a service_code
    std::string core_path;
    std::string text;
    static constexpr auto fields = std::array{
        field<&ServiceStartRefusal::code>(),
        field<&ServiceStartRefusal::core_path>(),
        field<&ServiceStartRefusal::text>("message"),
    };

    std::string message() const {
        return fmt::format("failed to start Service core at {} (code {}): {}", core_path, code, text);
    }
};

namespace stage_attempt {
using stage_outcome::RestartRequired;
using stage_outcome::Staged;
struct NotAttempted {};
struct Refused {  // the service won't run this core, so replacing the running one wouldn't help
    std::string message;
};
struct Rejected {  // with any other code
    std::string message;
};
struct Failed {  // no usable answer
    std::string message;
};
}  // namespace stage_attempt
using StageAttempt =
    std::variant<stage_attempt::Staged, stage_attempt::RestartRequired, stage_attempt::NotAttempted,
                 stage_attempt::Refused, stage_attempt::Rejected, stage_attempt::Failed>;

class ServiceCore {
public:
    struct Needs {
        ServiceClient& client;
        OwnerSessions& sessions;
        OwnerWatch& watch;
        ServiceMode& service;
        RunState& run_state;
        Config& config;
        PendingNotices& notices;
    };
    explicit ServiceCore(Needs needs) : needs_(needs) {}

    // One attempt. The service's refusal is a ServiceStartRefusal.
    Result<> ensure_service_and_start_core(LifecycleLock::Held const&, std::filesystem::path const& file,
                                           Wait const& wait);
    // If the core turns out to be no longer ours, this recovers from the loss and still fails.
    Result<> stop_core_by_service(LifecycleLock::Held const&, Wait const& wait);
    // For a core that has ended with its service.
    void forget_ended_core(LifecycleLock::Held const&, Wait const& wait);

    bool supports_staging() const;
    // What a start or a staging hands over for this configuration file.
    Result<StageRuntimeRequest> prepare_service_runtime_stage(std::filesystem::path const& file) const;
    // Asks once. Never returns NotAttempted.
    StageAttempt stage_runtime_by_service(LifecycleLock::Held const&, StageRuntimeRequest const& runtime,
                                          Wait const& wait);

    // These two take the lifecycle lock if they find the core lost. No lines after any failure.
    std::vector<std::string> get_logs(Wait const& wait);
    Result<std::string> get_core_log_snapshot_by_service(Wait const& wait);
    // Passes the limits of log files on, if the service runs the core. A failure is only logged.
    void update_service_log_writer(LogRotation rotation, Wait const& wait);

private:
    Result<> start_with_existing_service(LifecycleLock::Held const&, std::filesystem::path const& file,
                                         Wait const& wait);
    Failure record_start_refusal(ServiceStartRefusal refusal, std::string const& data_folder);
    ServiceCapabilities probe_service_capabilities(Wait const& wait);
    Result<Response<StageRuntimeOutcome>> send_stage_request(StageRuntimeRequest const& runtime,
                                                             Wait const& wait);
    Result<> send_writer_request(LogRotation rotation, Wait const& wait);
    Result<Response<NoData>> send_stop_request(Wait const& wait);

    Needs const needs_;
};

// The lines that the core has printed lately, whether the service or the program itself runs it.
std::vector<std::string> get_core_logs(RunState& run_state, CoreLogBuffer& sidecar_lines,
                                       ServiceCore& service_core, Wait const& wait);

}  // namespace tolmo
