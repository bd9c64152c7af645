#include <gmock/gmock.h>

#include "tests/driven_program.h"

namespace tolmo {
namespace {

TEST(DnsConfig, IsKeptAsTheUserWroteIt) {
    DrivenProgram program;
    program.shell("started");
    EXPECT_THAT(program.call("get_dns_config_content").text()->str(),
                testing::StartsWith("# Nimbro DNS Config\n\ndns:\n  enable: true\n"));
    Value const filter = List::of("+.lan", "example.com");
    program.call("save_dns_config", {{"dnsConfig", Mapping{{"dns", Mapping{{"fake-ip-filter", filter}}}}}});
    EXPECT_EQ(program.call("get_dns_config_content"),
              Value("dns:\n  fake-ip-filter:\n  - '+.lan'\n  - example.com\n"));
}

}  // namespace
}  // namespace tolmo
