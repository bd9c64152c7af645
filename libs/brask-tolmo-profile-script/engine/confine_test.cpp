#include "brask-tolmo-profile-script/engine/confine.h"

#include <cerrno>
#include <string>
#include <thread>

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace tolmo::engine {
namespace {

// All that went wrong inside the walls.
std::string try_everything() {
    std::string faults;
    auto expect = [&](bool holds, char const* what) {
        if (!holds) faults += std::string(what) + "; ";
    };
    std::thread older([&] {
        while (syscall(SYS_getppid) > 0) std::this_thread::yield();  // until the walls stand for it too
    });
    expect(confine(), "the walls don't stand");
    older.join();

    expect(open("/etc/passwd", O_RDONLY) < 0, "opened a file");
    expect(socket(AF_INET, SOCK_STREAM, 0) < 0, "made a socket");
    expect(fork() < 0, "made a process");
    expect(kill(getpid(), 0) < 0, "sent a signal");
    expect(execl("/bin/true", "true", nullptr) < 0, "started a program");

    int answer = 0;
    std::thread([&] { answer = 42; }).join();
    expect(answer == 42, "made no thread");
    expect(mmap(nullptr, 1 << 20, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0) != MAP_FAILED,
           "got no memory");
    return faults;
}

TEST(Confine, LeavesOnlyMemoryAndThreads) {
    testing::FLAGS_gtest_death_test_style = "threadsafe";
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
