#include <gmock/gmock.h>

#include "tests/driven_program.h"

namespace tolmo {
namespace {

TEST(RuntimeConfig, IsThereFromTheStart) {
    DrivenProgram program;
    program.shell("started");
    EXPECT_EQ(program.call("get_runtime_config")["mixed-port"], Value(7897));
    EXPECT_THAT(program.call("get_runtime_yaml").text()->str(), testing::HasSubstr("mixed-port: 7897\n"));
    EXPECT_TRUE(program.call("get_runtime_logs").mapping());
    EXPECT_EQ(program.call("get_runtime_proxy_chain_config", {{"proxyChainExitNode", "A"}}),
              Value("proxies: []\n"));
}

}  // namespace
}  // namespace tolmo
