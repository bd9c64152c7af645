/*
 * Checks that confine() denies files, sockets, new processes, signals and programs, yet leaves
 * threads and memory usable. try_everything() runs in a child process and gathers the failed
 * expectations in one text, which the parent matches along with the exit code.
 */
#include "brask-tolmo-profile-script/engine/confine.h"

#include <cerrno>
#include <string>

#include <fcntl.h>
#include <gtest/gtest.h>
#include <pthread.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace tolmo::engine {
namespace {

// Spins until getppid() fails, which happens only when the sandbox covers this thread as well. If
// it didn't, the join would hang.
void* wait_for_sandbox(void*) {
    while (syscall(SYS_getppid) > 0) sched_yield();
    return nullptr;
}

// The checks that failed inside the sandbox.
std::string try_everything() {
    std::string faults;
    auto expect = [&](bool holds, char const* what) {
        if (!holds) faults += std::string(what) + "; ";
    };
    // pthreads: a sanitizer's checks of a std::thread need system calls that the sandbox denies.
    pthread_t thread;
    // Must start before confine(), to stand for the older threads.
    pthread_create(&thread, nullptr, wait_for_sandbox, nullptr);
    expect(confine(), "the sandbox could not be set up");
    pthread_join(thread, nullptr);  // the sandbox holds for older threads too

    expect(open("/etc/passwd", O_RDONLY) < 0, "opened a file");
    expect(socket(AF_INET, SOCK_STREAM, 0) < 0, "made a socket");
    expect(fork() < 0, "made a process");
    // Signal 0 delivers nothing, so if the call were allowed the test could still go on and report
    // it.
    expect(kill(getpid(), 0) < 0, "sent a signal");
    // execl() returns only when it fails.
    expect(execl("/bin/true", "true", nullptr) < 0, "started a program");

    expect(pthread_create(&thread, nullptr, [](void* same) { return same; }, nullptr) == 0, "made no thread");
    pthread_join(thread, nullptr);
    expect(mmap(nullptr, 1 << 20, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0) != MAP_FAILED,
           "got no memory");
    return faults;
}

TEST(Confine, LeavesOnlyMemoryAndThreads) {
    // This style runs the test binary anew for the child instead of going on from a bare fork.
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    // The sandbox can't be undone, so it is entered in the child alone. The pattern matches only
    // an empty list, and a mismatch shows which expectations failed.
    EXPECT_EXIT(
        {
            auto faults = try_everything();
            dprintf(STDERR_FILENO, "faults: %s", faults.c_str());
            _exit(faults.empty() ? 0 : 1);
        },
        testing::ExitedWithCode(0), "faults: $");
}

}  // namespace
}  // namespace tolmo::engine
