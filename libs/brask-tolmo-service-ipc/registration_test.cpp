/*
 * Takes the registration queries through the states of a machine: unregistered, switched off,
 * stopped, running and unreadable. The helper status() turns each answer into a short text to
 * compare. The steps of the first test build on each other, so their order matters.
 */
#include "brask-tolmo-service-ipc/registration.h"

#include <fstream>

#include <gmock/gmock.h>

#include "brask-tolmo-faults/fault.h"
#include "tests/support/own_machine.h"
#include "tests/support/scripted_service.h"

namespace tolmo {
namespace {

using testing::StartsWith;

std::string status() {
    auto const problem = query_windows_service_status();
    if (!problem) return problem.failure().full();
    return *problem ? std::string(text_of(*fault_of((*problem)->failure())->kind)) : "no problem";
}

TEST(ServiceRegistration, TellsWhetherTheServiceCanBeExpected) {
    NEEDS_OWN_MACHINE;
    ServiceFolders const folders;
    EXPECT_EQ(status(), "serviceStopped");
    auto const start_link = service_state_folder() / "start-link";
    folders.register_service(start_link);
    EXPECT_EQ(status(), "serviceNotAutoStarted");
    // An empty file is enough, as only its existence counts.
    std::ofstream{start_link};
    EXPECT_EQ(status(), "serviceStopped");
    start_silent_service();
    EXPECT_EQ(status(), "serviceStopped");
    // The returned descriptor closes with this statement, which releases the lock; the file stays
    // and reads as Stopped.
    ASSERT_TRUE(claim_service_pid_file());  // and ends at once
    EXPECT_EQ(status(), "serviceStopped");
    EXPECT_TRUE(confirm_service_stopped());

    ScriptedService service;
    EXPECT_EQ(status(), "no problem");
    EXPECT_EQ(confirm_service_stopped().failure().find<ServiceStillRunning>()->pid, service.pid());
    EXPECT_FALSE(claim_service_pid_file());
    EXPECT_TRUE(verify_service_pipe_server(service.pid(), 0));
    // The pid matches, so the user alone makes this fail.
    EXPECT_FALSE(verify_service_pipe_server(service.pid(), 1000));
}

TEST(ServiceRegistration, OneThatCannotBeReadIsAFailure) {
    NEEDS_OWN_MACHINE;
    ServiceFolders const folders;
    folders.register_service();
    // The file can be read but its JSON is cut short, so parsing is what fails.
    std::ofstream(service_registration_file()) << "{";
    EXPECT_THAT(status(), StartsWith("failed to inspect Windows service registration: "));
    EXPECT_EQ(confirm_service_stopped().failure().message(), "cannot confirm that the service has stopped");
}

}  // namespace
}  // namespace tolmo
