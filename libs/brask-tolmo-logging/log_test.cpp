/*
 * Captures log events with a sink and checks which of them arrive, in what order and with which
 * tag in front.
 */
#include "brask-tolmo-logging/log.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace tolmo {
namespace {

TEST(Log, LinesBeginWithTheirTag) {
    // Logged before a sink is set: the error below is kept and arrives first, this info line is
    // not.
    log_info(LogCategory::Core, "too early");
    log_error(LogCategory::Config, "an early error");
    std::vector<std::string> lines;
    send_log_events_to(
        [&](LogEvent const& event) {
            lines.push_back(fmt::format("{} {}", level_name(event.level), event.text));
        },
        LogLevel::Info);
    log_info(LogCategory::BraskTolmoNox, "{} of {}", 1, std::string("two"));
    // Only the outer context "x" is expected, without "cause".
    log_failure(LogCategory::Config, fail("cause").context("x"));
    log_debug(LogCategory::Core, "unwanted");
    send_log_events_to({}, LogLevel::Off);
    EXPECT_THAT(lines, testing::ElementsAre("ERROR [Config] an early error", "INFO [BraskTolmoNox] 1 of two",
                                            "ERROR [[Config]] x"));
}

}  // namespace
}  // namespace tolmo
