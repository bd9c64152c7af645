/*
 * Makes sure that one core at a time runs on the machine, by two locks and a look at the
 * processes. Taking the lock first reserves a socket name, then locks a file if that can be had,
 * and last searches for a core that runs without either. The two descriptors are the lock: whoever
 * keeps them open holds it, and a step that fails lets go of what the earlier ones took.
 */
#include "brask-tolmo-service-ipc/execution.h"

#include <algorithm>
#include <thread>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>

#include "base/ascii_lower.h"
#include "base/system_error.h"
#include "brask-tolmo-service-ipc/installer.h"
#include "platform/processes.h"

namespace tolmo {

namespace {

using namespace std::chrono_literals;

constexpr std::string_view mutex_name = "brask-tolmo-service.core-execution";
constexpr char legacy_file[] = "/run/lock/brask-tolmo-service.core-execution.lock";

// A lock that was just released can look held: a child that another thread is starting shares our
// descriptors until it executes its program. Sets errno like `take`.
bool take_despite_starting_children(int busy, std::invocable auto take) {
    for (int tries = 1;; ++tries) {
        if (take() == 0) return true;
        // Callers read errno after a refusal, so nothing may run between the last `take` and this
        // return. Ten tries have nine pauses, about 90 ms.
        if (errno != busy || tries == 10) return false;
        std::this_thread::sleep_for(10ms);
    }
}

// An abstract socket: any user can bind it, only one at a time, and it goes with its process.
Result<Descriptor> take_mutex() {
    Descriptor mutex(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (!mutex) return SystemError().context("could not open core execution mutex {}", mutex_name);
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    mutex_name.copy(address.sun_path + 1, mutex_name.size());
    // The first byte of the path stays zero, which makes the name abstract. Each byte within the
    // size belongs to such a name, so the size ends with the text: 2 + 1 + 34 = 37. The size of
    // the whole struct would reserve a different name.
    socklen_t const size = offsetof(sockaddr_un, sun_path) + 1 + mutex_name.size();
    if (take_despite_starting_children(
            EADDRINUSE, [&] { return bind(mutex.get(), reinterpret_cast<sockaddr*>(&address), size); }))
        return mutex;
    if (errno == EADDRINUSE) return CoreExecutionBusy{};
    return SystemError().context("could not reserve core execution mutex {}", mutex_name);
}

Result<> lock_legacy_file(Descriptor const& file) {
    if (take_despite_starting_children(EWOULDBLOCK, [&] { return flock(file.get(), LOCK_EX | LOCK_NB); }))
        return {};
    if (errno == EWOULDBLOCK) return CoreExecutionBusy{};
    return SystemError().context("could not reserve legacy core execution lock {}", legacy_file);
}

bool serves_traffic(RunningProcess const& core) {
    return std::ranges::none_of(core.arguments,
                                [](auto const& word) { return word == "-t" || word == "-v"; });
}

}  // namespace

Result<Descriptor> open_legacy_execution_lock() {
    // The folder is everyone's: there, O_CREAT on another user's file is refused, even to root.
    constexpr int flags = O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK;
    // O_NOFOLLOW turns a symbolic link into ELOOP, reported below as a wrong kind of file, and
    // O_NONBLOCK keeps a FIFO from blocking the open. Reading rights are enough for `flock`.
    Descriptor file(open(legacy_file, flags));
    if (!file && errno == ENOENT) {
        // O_EXCL fails with EEXIST if another process creates the file first; then that file is
        // opened.
        file = Descriptor(open(legacy_file, flags | O_CREAT | O_EXCL, 0644));
        if (file)
            fchmod(file.get(), 0644);  // whatever the umask
        else if (errno == EEXIST)
            file = Descriptor(open(legacy_file, flags));
        else if (errno == EACCES || errno == ENOENT || errno == EROFS)
            return file;
    }
    if (!file && errno != ELOOP)
        return SystemError().context("could not open or create legacy core execution lock {}", legacy_file);
    struct stat status = {};
    if (!file || fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode))
        return fail("coordination entry is not a regular file");
    return file;
}

Result<CoreExecutionLock> acquire_core_execution_lock() {
    auto mutex = TRY(take_mutex());
    auto file = TRY(open_legacy_execution_lock());
    if (file) TRY(lock_legacy_file(file));
    // Comes last, while both locks are held, so no other holder can start a core between this look
    // and the return.
    TRY(ensure_no_running_core());
    return CoreExecutionLock(std::move(mutex), std::move(file));
}

Result<> ensure_no_running_core(pid_t except) {
    for (auto const& process : TRY(running_processes().context("cannot inspect existing core processes")))
        if (process.pid != except && std::ranges::count(service_cores, ascii_lower(process.name)) > 0 &&
            serves_traffic(process))
            return CoreStillRunning{process.name, process.pid, user_of_process(process.pid)};
    return {};
}

}  // namespace tolmo
