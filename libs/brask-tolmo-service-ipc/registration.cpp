/*
 * Answers from files and locks, without contacting the service, whether it is registered and which
 * process it is. The registration is a JSON file; a running service is recognised by the write
 * lock it holds on its pid file. Both files are prepared under a draft name and renamed into
 * place, so that readers find the old file or the new one, never half of one. The status, identity
 * and stopped checks build on these two sources.
 */
#include "brask-tolmo-service-ipc/registration.h"

#include <fcntl.h>
#include <sys/stat.h>

#include "base/files.h"
#include "base/system_error.h"
#include "brask-tolmo-faults/fault.h"
#include "platform/folders.h"
#include "platform/processes.h"
#include "platform/sockets.h"

namespace tolmo {

namespace {

using std::filesystem::path;
using State = ServiceProcess::State;

constexpr mode_t readable_for_all = 0644;

Result<std::optional<ServiceRegistration>> read_registration() {
    auto text = read_text(service_registration_file());
    if (text) return TRY(read_json<ServiceRegistration>(*text));
    // Only a file that doesn't exist means unregistered; a denied read or broken JSON stays a
    // failure.
    if (is_system_error(text.failure(), ENOENT)) return std::nullopt;
    return text.failure();
}

// The draft lies beside its target, such as service.json.new-1234 for process 1234, so that the
// rename stays within one folder and replaces the old file in one step.
path draft_of(path file) { return file += fmt::format(".new-{}", getpid()); }

// Gives a finished file its name, so that no user ever finds it there unreadable.
Result<> publish(path const& draft, path const& file) {
    if (chmod(draft.c_str(), readable_for_all) == 0 && rename(draft.c_str(), file.c_str()) == 0) return {};
    // Keeps the errno of the failed call before unlink can change it.
    SystemError const error;
    unlink(draft.c_str());
    return error;
}

// Start and length stay 0, which covers the file to its end however far it grows; the pid file is
// still empty when it is locked.
struct flock whole_file(short type) {
    struct flock lock = {};
    lock.l_type = type;
    lock.l_whence = SEEK_SET;
    return lock;
}

}  // namespace

path service_state_folder() { return path("/var/opt") / app_name; }
path service_core_home(uid_t user) { return service_state_folder() / "home" / std::to_string(user) / "core"; }
path service_registration_file() { return service_state_folder() / "service.json"; }
path service_pid_file() { return service_runtime_folder() / "service.pid"; }

Result<std::optional<ServiceRegistration>> open_registered_service() {
    return read_registration().context("failed to inspect Windows service registration");
}

Result<> save_service_registration(ServiceRegistration const& registration) {
    auto const file = service_registration_file();
    TRY(save_file_atomically(draft_of(file), write_json(registration) + "\n"));
    return publish(draft_of(file), file).context("failed to replace file \"{}\"", shown(file));
}

Result<ServiceProcess> query_service_process() {
    Descriptor file(open(service_pid_file().c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW));
    if (!file && errno == ENOENT) return ServiceProcess{State::NeverStarted};
    // Asking as a reader finds only write locks; any user could hold a read lock.
    auto lock = whole_file(F_RDLCK);
    // F_GETLK overwrites the lock with one that conflicts, or sets its type to F_UNLCK. It never
    // reports the caller's own locks.
    if (!file || fcntl(file.get(), F_GETLK, &lock) != 0) return SystemError();
    // A service that has ended leaves its file behind, but the kernel has dropped its lock.
    if (lock.l_type == F_UNLCK) return ServiceProcess{State::Stopped};
    return ServiceProcess{State::Running, lock.l_pid};
}

Result<Descriptor> claim_service_pid_file() {
    if (auto other = TRY(query_service_process()); other.state == State::Running)
        return fail("the service is already running (PID {})", other.pid);
    // A fresh file, because a user's read lock on the old one would keep the service from starting.
    auto const draft = draft_of(service_pid_file());
    Descriptor file(open(draft.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC | O_NOFOLLOW, 0600));
    // Locked before it is published: the lock belongs to the file, not to its name, so it survives
    // the rename and nobody finds the new file unlocked.
    auto lock = whole_file(F_WRLCK);
    if (!file || fcntl(file.get(), F_SETLK, &lock) != 0 || dprintf(file.get(), "%d\n", getpid()) < 0)
        return SystemError();
    TRY(publish(draft, service_pid_file()));
    return file;
}

namespace {

// It claims its pid file a moment after its start. A unit whose program can't be run never does.
bool is_service_starting() {
    // The process must be root's, since any user can run a program of that name. A failed listing
    // counts as not starting.
    auto const processes = running_processes();
    return processes && std::ranges::any_of(*processes, [](RunningProcess const& process) {
               return process.name == service_program && user_of_process(process.pid) == 0;
           });
}

}  // namespace

Failure ServiceProblem::failure() const {
    if (is_switched_off)
        return fail("the Windows service is stopped and no longer starts with Windows")
            .with(Fault{FaultKind::ServiceNotAutoStarted});
    return fail("the Windows service is not running").with(Fault{FaultKind::ServiceStopped});
}

Result<std::optional<ServiceProblem>> query_windows_service_status() {
    auto const registration = TRY(open_registered_service());
    if (!registration) return ServiceProblem{.is_switched_off = false};
    auto const process = TRY(query_service_process().context("failed to query Windows service status"));
    if (process.state == State::Running || is_service_starting()) return std::nullopt;
    return ServiceProblem{.is_switched_off =
                              !registration->start_link || is_missing(*registration->start_link)};
}

Result<> verify_service_pipe_server(pid_t process, uid_t user) {
    // Only the presence of the registration matters here; its contents aren't used.
    if (!TRY(read_registration().context("failed to query registered service {}", service_name)))
        return SystemError(ENOENT).context("failed to query registered service {}", service_name);
    auto const service =
        TRY(query_service_process().context("failed to query status for service {}", service_name));
    // Process 0 stands for any process outside our own process namespace.
    if (service.state != State::Running || process == 0 || process != service.pid || user != 0)
        return fail("Windows named-pipe server does not match the registered LocalSystem service process");
    return {};
}

Result<> confirm_service_stopped() {
    // An unregistered service counts as stopped, without a look at the pid file.
    if (!TRY(read_registration().context("cannot confirm that the service has stopped"))) return {};
    auto const service = TRY(query_service_process());
    if (service.state == State::Running)
        return Failure(ServiceStillRunning{service.pid}).with(Fault{FaultKind::ServiceSilent});
    return {};
}

}  // namespace tolmo
