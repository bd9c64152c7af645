#include "brask-tolmo-logging/log.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/support/capture.h"

namespace tolmo {
namespace {

TEST(Log, LinesBeginWithTheirTag) {
    log_info(LogCategory::Core, "too early");
    log_error(LogCategory::Config, "an early error");
    LogCapture log(LogLevel::Info);
    log_info(LogCategory::BraskTolmoNox, "{} of {}", 1, std::string("two"));
    log_failure(LogCategory::Config, fail("cause").context("x"));
    log_debug(LogCategory::Core, "unwanted");
    EXPECT_THAT(log.lines(), testing::ElementsAre("ERROR [Config] an early error",
                                                  "INFO [BraskTolmoNox] 1 of two", "ERROR [[Config]] x"));
}

}  // namespace
}  // namespace tolmo
