#include <gtest/gtest.h>

#include "tests/driven_program.h"

namespace tolmo {
namespace {

TEST(RuntimeConfig, IsMissingBeforeTheFirstBuild) {
    DrivenProgram program;
    EXPECT_EQ(program.call("get_runtime_config"), Value());
    EXPECT_EQ(program.call("get_runtime_logs"), Value(Mapping()));
    Value const missing = Mapping{{"detail", "failed to parse config to yaml file"}};
    EXPECT_EQ(program.call_in_vain("get_runtime_yaml"), missing);
    EXPECT_EQ(program.call_in_vain("get_runtime_proxy_chain_config", {{"proxyChainExitNode", "A"}}), missing);
}

}  // namespace
}  // namespace tolmo
