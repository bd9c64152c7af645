#include "brask-tolmo-service-ipc/registration.h"

#include <fstream>

#include <gmock/gmock.h>

#include "tests/support/scripted_service.h"

namespace tolmo {
namespace {

using testing::StartsWith;

std::string status() {
    auto const problem = query_windows_service_status();
    return problem ? std::string(problem->value_or("no problem")) : problem.failure().full();
}

TEST(ServiceRegistration, TellsWhetherTheServiceCanBeExpected) {
    ServiceFolders const folders;
    EXPECT_EQ(status(), service_not_running);
    auto const start_link = service_state_folder() / "start-link";
    folders.register_service(start_link);
    EXPECT_EQ(status(), service_not_auto_started);
    std::ofstream{start_link};
    EXPECT_EQ(status(), service_not_running);
    start_silent_service();
    EXPECT_EQ(status(), service_not_running);
    ASSERT_TRUE(claim_service_pid_file());  // and ends at once
    EXPECT_EQ(status(), service_not_running);
    EXPECT_TRUE(confirm_service_stopped());

    ScriptedService service;
    EXPECT_EQ(status(), "no problem");
    EXPECT_EQ(confirm_service_stopped().failure().find<ServiceStillRunning>()->pid, service.pid());
    EXPECT_FALSE(claim_service_pid_file());
    EXPECT_TRUE(verify_service_pipe_server(service.pid(), 0));
    EXPECT_FALSE(verify_service_pipe_server(service.pid(), 1000));
}

TEST(ServiceRegistration, OneThatCannotBeReadIsAFailure) {
    ServiceFolders const folders;
    folders.register_service();
    std::ofstream(service_registration_file()) << "{";
    EXPECT_THAT(status(), StartsWith("failed to inspect Windows service registration: "));
    EXPECT_EQ(confirm_service_stopped().failure().message(), "cannot confirm that the service has stopped");
}

}  // namespace
}  // namespace tolmo
