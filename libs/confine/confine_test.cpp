/*
 * Sets up the sandbox in a child process, and tries there what it has to deny and what it has to
 * leave. The child is needed because confine() can't be undone and would bind the later tests too.
 * Failed checks come back as text on stderr and as the exit code.
 */
#include "confine/confine.h"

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

namespace tolmo {
namespace {

// getppid isn't among the allowed calls, so it returns -1 as soon as the filter covers this
// thread. If older threads were left out, the join would hang.
void* wait_for_sandbox(void*) {
    while (syscall(SYS_getppid) > 0) sched_yield();
    return nullptr;
}

// The checks that failed inside the sandbox.
std::string try_everything(std::span<char const* const> readable_folders = {}) {
    std::string faults;
    auto expect = [&](bool holds, char const* what) {
        if (!holds) faults += std::string(what) + "; ";
    };
    // pthreads: a sanitizer's checks of a std::thread need system calls that the sandbox denies.
    pthread_t thread;
    pthread_create(&thread, nullptr, wait_for_sandbox, nullptr);
    expect(confine(readable_folders), "the sandbox could not be set up");
    pthread_join(thread, nullptr);  // the sandbox holds for older threads too

    expect(open("/etc/passwd", O_RDONLY) < 0, "opened a file");
    // Has to fail without folders and succeed with /usr among them; the comparison covers both.
    expect((open("/usr/bin/env", O_RDONLY) < 0) == readable_folders.empty(), "readable folders aren't so");
    expect(open("/usr/new", O_WRONLY | O_CREAT, 0600) < 0, "wrote a file");
    expect(socket(AF_INET, SOCK_STREAM, 0) < 0, "made a socket");
    expect(fork() < 0, "made a process");
    // Signal 0 delivers nothing, but the call itself is denied.
    expect(kill(getpid(), 0) < 0, "sent a signal");
    expect(execl("/bin/true", "true", nullptr) < 0, "started a program");

    expect(pthread_create(&thread, nullptr, [](void* same) { return same; }, nullptr) == 0, "made no thread");
    pthread_join(thread, nullptr);
    expect(mmap(nullptr, 1 << 20, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0) != MAP_FAILED,
           "got no memory");
    return faults;
}

void expect_sandbox(std::span<char const* const> readable_folders = {}) {
    // This style runs the test program afresh for the child instead of only forking.
    testing::FLAGS_gtest_death_test_style = "threadsafe";
    EXPECT_EXIT(
        {
            auto faults = try_everything(readable_folders);
            dprintf(STDERR_FILENO, "faults: %s", faults.c_str());
            _exit(faults.empty() ? 0 : 1);
        },
        testing::ExitedWithCode(0), "faults: $");
}

TEST(Confine, LeavesOnlyMemoryAndThreads) { expect_sandbox(); }

TEST(Confine, CanLeaveFoldersReadable) {
    if (syscall(SYS_landlock_create_ruleset, nullptr, 0, 1) < 1)
        GTEST_SKIP() << "this kernel has no Landlock";
    // The second folder stands for one that can't be opened, which confine() skips.
    constexpr char const* folders[] = {"/usr", "/gone"};
    expect_sandbox(folders);
}

}  // namespace
}  // namespace tolmo
