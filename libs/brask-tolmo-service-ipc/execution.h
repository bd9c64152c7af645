// At most one core runs on a machine. The program and the service both hold this lock for as long as
// their core lives.
//
//     auto lock = TRY(acquire_core_execution_lock());
//     auto core = TRY(Child::start(…));     // keep `lock` until the core has ended
#pragma once

#include <optional>
#include <string>

#include <sys/types.h>

#include "base/descriptor.h"
#include "base/failure.h"

namespace tolmo {

struct CoreExecutionBusy {
    std::string message() const { return "another Service or Sidecar owns core execution"; }
};

struct CoreStillRunning {
    std::string name;
    pid_t pid;
    std::optional<uid_t> user;  // none if it has just ended
    std::string message() const {
        return fmt::format("process {} (PID {}) is still running; refusing a second core", name, pid);
    }
};

// Released on destruction, on any thread, or when its process ends.
class CoreExecutionLock {
public:
    CoreExecutionLock(CoreExecutionLock&&) = default;
    CoreExecutionLock& operator=(CoreExecutionLock&&) = default;

private:
    friend Result<CoreExecutionLock> acquire_core_execution_lock();
    CoreExecutionLock(Descriptor mutex, Descriptor legacy_file)
        : mutex_(std::move(mutex)), legacy_file_(std::move(legacy_file)) {}

    Descriptor mutex_;
    Descriptor legacy_file_;  // closed if the file can't be had
};

// Doesn't wait for a holder: fails with CoreExecutionBusy, or with CoreStillRunning if a core runs
// without the lock.
Result<CoreExecutionLock> acquire_core_execution_lock();

// Opens the lock file that older versions use alone, creating it if need be. Returns a closed descriptor
// if it is missing and this user may not create it; so the service calls this at its start.
Result<Descriptor> open_legacy_execution_lock();

// Fails with CoreStillRunning. A core that only checks a file or prints its version doesn't count, nor does `except`.
Result<> ensure_no_running_core(pid_t except = 0);

}  // namespace tolmo
