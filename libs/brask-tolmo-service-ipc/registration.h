// What the machine knows of the companion service, without asking the service itself: whether it is
// registered, and which process it is. Any user can read both; only root can write them.
//
//     if (!TRY(open_registered_service())) return ServiceHealth::NotInstalled;
//     if (auto problem = TRY(query_windows_service_status())) return problem->failure();
//
// What can't be read is a failure, never "not installed" or "not running".
#pragma once

#include <filesystem>
#include <optional>

#include <sys/types.h>

#include "base/descriptor.h"
#include "data/record.h"

namespace tolmo {

inline constexpr std::string_view service_name = "brask_tolmo_service";
inline constexpr std::string_view service_program = "brask-tolmo-service";

// Root's folder for the registration and the approved programs.
std::filesystem::path service_state_folder();
std::filesystem::path service_registration_file();
std::filesystem::path service_pid_file();
// The folder in which the service runs a user's core. It belongs to that user.
std::filesystem::path service_core_home(uid_t user);

// A core that the installer was given: it has either a digest or a refusal.
struct RegisteredCore {
    std::string name;
    std::optional<std::string> sha256;
    std::optional<std::string> refusal;
    static constexpr auto fields = std::array{
        field<&RegisteredCore::name>(),
        field<&RegisteredCore::sha256>().omitted(),
        field<&RegisteredCore::refusal>().omitted(),
    };
};

struct ServiceRegistration {
    // The service starts with the machine as long as this file exists: `systemctl disable` removes it.
    std::optional<std::string> start_link;
    std::vector<std::uint32_t> approved_users;
    std::vector<RegisteredCore> cores;
    static constexpr auto fields = std::array{
        field<&ServiceRegistration::start_link>().omitted(),
        field<&ServiceRegistration::approved_users>(),
        field<&ServiceRegistration::cores>(),
    };
};

// Nothing if the service isn't registered.
Result<std::optional<ServiceRegistration>> open_registered_service();
// For the installer. Atomic; the folder must exist.
Result<> save_service_registration(ServiceRegistration const& registration);

struct ServiceProcess {
    enum class State { NeverStarted, Stopped, Running };  // since the machine started
    State state;
    pid_t pid = 0;  // while it runs
};
// The service must not call this or what follows it: closing the pid file would release its own lock.
Result<ServiceProcess> query_service_process();

// For the service, after it has detached: it counts as running while the descriptor is open. Fails if
// another one runs. The folder must exist.
Result<Descriptor> claim_service_pid_file();

// Why no process of the service runs.
struct ServiceProblem {
    bool is_switched_off;  // it doesn't start with the machine

    Failure failure() const;
};
// Nothing while one runs.
Result<std::optional<ServiceProblem>> query_windows_service_status();

// Whether the process behind the service's socket is the registered service, running as root.
Result<> verify_service_pipe_server(pid_t process, uid_t user);

struct ServiceStillRunning {
    pid_t pid;
    std::string message() const { return "service is Running; Sidecar fallback requires a stopped service"; }
};
// Succeeds if the service is stopped or not registered; else ServiceStillRunning, or why it can't tell.
Result<> confirm_service_stopped();

}  // namespace tolmo
