#include "brask-tolmo-logging/log.h"

#include <gtest/gtest.h>

namespace tolmo {
namespace {

TEST(Log, LinesBeginWithTheirTag) {
    testing::internal::CaptureStderr();
    log_info(LogCategory::BraskTolmoNox, "{} of {}", 1, std::string("two"));
    log_failure(LogCategory::Config, fail("cause").context("x"));
    log_debug(LogCategory::Core, "unseen");
    auto lines = testing::internal::GetCapturedStderr();
    EXPECT_EQ(lines, "INFO [BraskTolmoNox] 1 of two\nERROR [[Config]] x\n");
}

}  // namespace
}  // namespace tolmo
