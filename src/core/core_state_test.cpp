#include "core/core_state.h"

#include <gtest/gtest.h>

namespace tolmo {
namespace {

TEST(CoreState, HasTheFormThatThePageReads) {
    EXPECT_EQ(write_json(RunningMode::NotRunning), R"("NotRunning")");
    EXPECT_EQ(write_json(CoreFailure(core_failure::StartFailed{"a \"b\""})),
              R"({"kind":"startFailed","detail":"a \"b\""})");
    EXPECT_EQ(write_json(std::optional<CoreFailure>()), "null");
}

}  // namespace
}  // namespace tolmo
