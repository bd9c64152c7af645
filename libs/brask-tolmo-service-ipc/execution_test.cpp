/*
 * Checks who is refused the core execution lock and with which text, using the real lock file and
 * real processes. Most checks go through `acquired`, which takes the lock and lets it go again on
 * return, so a success leaves nothing behind for the next check. The fixture removes the lock file
 * after each test that ran.
 */
#include "brask-tolmo-service-ipc/execution.h"

#include <gmock/gmock.h>
#include <sys/file.h>

#include "platform/child.h"
#include "platform/processes.h"
#include "tests/support/own_machine.h"
#include "tests/support/scripted_service.h"
#include "tests/support/temporary_folder.h"

namespace tolmo {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

fs::path const legacy_file = "/run/lock/brask-tolmo-service.core-execution.lock";

std::string acquired() {
    auto const lock = acquire_core_execution_lock();
    return lock ? "ok" : lock.failure().full();
}

class CoreExecution : public testing::Test {
    void SetUp() override { NEEDS_OWN_MACHINE; }
    void TearDown() override {
        // TearDown runs even if SetUp skipped the test, and must not touch the lock file then.
        // `remove_all` also copes with a directory, and removes a link without its target.
        if (!IsSkipped()) fs::remove_all(legacy_file);
    }

protected:
    ServiceFolders const folders_;
};

TEST_F(CoreExecution, HasOneHolderAtATime) {
    auto const busy = "another Service or Sidecar owns core execution";
    {
        auto const first = acquire_core_execution_lock();
        // Without the file, only the socket name can keep the second one out.
        fs::remove(legacy_file);
        EXPECT_EQ(acquired(), busy);
    }
    {
        auto const older_version = open_legacy_execution_lock().take();
        // Holds the file but not the socket name. `flock` conflicts within one process too, since
        // each `open` has a lock of its own.
        flock(older_version.get(), LOCK_EX);
        EXPECT_EQ(acquired(), busy);
    }
    EXPECT_EQ(acquired(), "ok");
}

TEST_F(CoreExecution, RefusesALockFileOfAnotherKind) {
    fs::create_directory(legacy_file);
    EXPECT_EQ(acquired(), "coordination entry is not a regular file");
    fs::remove(legacy_file);
    fs::create_symlink("/etc/passwd", legacy_file);
    EXPECT_EQ(acquired(), "coordination entry is not a regular file");
}

TEST_F(CoreExecution, DoesWithoutTheLockFileIfItCantBeCreated) {
    folders_.register_service();
    // A missing folder makes creation fail for root as well, which lacking rights wouldn't.
    fs::rename("/run/lock", "/run/no-lock");
    EXPECT_EQ(acquired(), "ok");
    fs::rename("/run/no-lock", "/run/lock");
}

TEST_F(CoreExecution, RefusesBesideACoreThatServesTraffic) {
    TemporaryFolder const folder;
    // A copy of the shell poses as the core: `unshare` becomes it under the same PID, and `option`
    // merely shows among its arguments. Once it has stopped itself, name and arguments are final.
    // Removing the copy lets the same name be used again.
    auto start = [&](char const* name, char const* option, char const* network = "--") {
        fs::copy_file("/bin/sh", folder.path() / name);
        auto child =
            Child::start({.path = "unshare",
                          .arguments = {network, folder.path() / name, "-c", "kill -STOP $$", option}})
                .take();
        siginfo_t stopped;
        waitid(P_PID, child->pid(), &stopped, WSTOPPED);
        fs::remove(folder.path() / name);  // as an upgrade does
        return child;
    };
    // None of these counts: the first only checks a file, the second has a different name, the
    // third has a network of its own.
    auto const check = start("tolmo-mihomo", "-t"), other = start("tolmo-mihomo-2", "-d"),
               in_container = start("tolmo-mihomo", "-d", "--net");
    EXPECT_EQ(acquired(), "ok");

    auto const core = start("tolmo-mihomo-alpha", "-d");
    EXPECT_EQ(acquired(),
              fmt::format("process tolmo-mihomo-alpha (PID {}) is still running; refusing a second core",
                          core->pid()));
    ASSERT_TRUE(core->kill());
    ASSERT_TRUE(core->wait_for_end(Wait(5min)));  // a zombie now
    EXPECT_EQ(acquired(), "ok");
}

}  // namespace
}  // namespace tolmo
