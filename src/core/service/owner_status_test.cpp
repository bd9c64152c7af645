#include "core/service/owner_status.h"

#include <gmock/gmock.h>

#include "tests/support/log_capture.h"

namespace tolmo {
namespace {

using enum ServiceState;

ServiceStatusSnapshot status(ServiceState state, bool has_core, bool desired = true,
                             std::uint32_t restarts = 0) {
    ServiceStatusSnapshot status;
    status.service_state = state;
    if (has_core) status.core_pid = 7;
    status.desired_core_should_be_running = desired;
    status.restart_count = restarts;
    return status;
}

TEST(OwnerStatus, TheCoreHasFailedWithTheLastOfTheseSamples) {
    auto const gone = status(Running, false), recovering = status(RecoveringCore, false);
    std::vector<ServiceStatusSnapshot> const cases[] = {
        {status(Running, true), status(Fatal, true)},
        {status(Starting, false), status(Starting, false, false)},
        {gone, status(RecoveringIpc, false), gone},
        {gone, gone, recovering, recovering, recovering, gone, gone, status(Running, true), gone, gone, gone},
    };
    for (auto const& samples : cases) {
        OwnerStatusTracker tracker;
        for (auto const& sample : samples)
            EXPECT_EQ(tracker.has_core_failed(sample), &sample == &samples.back()) << debug_text(samples);
    }
}

TEST(OwnerStatus, CountsFailedSamplesInARowAndNoticesEachRestartOnce) {
    LogCapture log;
    OwnerStatusTracker tracker;
    auto fail_samples = [&](int count) {
        std::string asks;
        while (count-- > 0) asks += tracker.count_failed_sample() ? '!' : '.';
        return asks;
    };
    EXPECT_EQ(fail_samples(2), "..");
    tracker.has_core_failed(status(Running, true));
    std::string lasted;
    for (auto const restarts : {0, 1, 3, 3, 3})
        lasted += tracker.has_restarted_core_lasted(status(Running, true, true, restarts)) ? '!' : '.';
    EXPECT_EQ(lasted, "...!.");
    EXPECT_EQ(fail_samples(6), "..!..!");
    EXPECT_THAT(log.lines(),
                testing::ElementsAre(
                    "WARN [Service] service restarted the core (1 restarts so far); last exit: unknown",
                    "WARN [Service] service restarted the core (3 restarts so far); last exit: unknown"));
}

}  // namespace
}  // namespace tolmo
