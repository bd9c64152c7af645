// The program's main job: it runs the core with the user's profile, and the page uses it.
#include <fstream>

#include <gmock/gmock.h>

#include "tests/driven_program.h"

namespace tolmo {
namespace {

using testing::HasSubstr;

constexpr auto profile = R"(
proxies:
  - {name: HK 01, type: ss, server: a, port: 1}
  - {name: HK 02, type: trojan, server: a, port: 1}
proxy-groups:
  - {name: Main, type: select, proxies: [HK 01, HK 02, Auto]}
  - {name: Auto, type: url-test, proxies: [HK 01, HK 02], url: "http://test/"}
rules: ["MATCH,Main"]
)";

void write(std::filesystem::path const& file, std::string_view text) {
    create_directories(file.parent_path());
    std::ofstream(file) << text;
}

TEST(RunningProgram, StartsTheCoreWithTheCurrentProfile) {
    TemporaryFolder home;
    auto data = home.path() / ".local/share/app.brask.tolmo";
    write(data / "profiles/L1.yaml", profile);
    write(data / "profiles.yaml", "current: L1\nitems: [{uid: L1, type: local, name: P, file: L1.yaml}]\n");
    DrivenProgram program(home.path());
    program.shell("started");

    auto view = program.call("get_proxy_view");
    EXPECT_EQ(view["orderSource"], Value("runtime"));
    auto const& main = (*view["groups"].list())[0];
    EXPECT_EQ(main["name"], Value("Main"));
    EXPECT_EQ(main["now"], Value("HK 01"));

    program.call("plugin:mihomo|ws_traffic", {{"onMessage", "__CHANNEL__:7"}});
    EXPECT_EQ(program.wait_for_message(7), Value(Mapping{{"upload", 0}, {"download", 0}}));
    EXPECT_THAT(program.call("get_brask_logs").list()->begin()->text()->str(), HasSubstr("127.0.0.1:7897"));
}

TEST(RunningProgram, SaysWhyTheCoreDoesNotStart) {
    TemporaryFolder home;
    write(home.path() / "run/brask-tolmo/core.sock/in the way", "");
    DrivenProgram program(home.path());
    program.wait_for_event("tolmo://pending-failures-changed");
    EXPECT_THAT(program.call("get_sidecar_failure")["detail"].text()->str(),
                HasSubstr("Mihomo API did not become ready"));
    EXPECT_THAT(program.call_in_vain("get_proxy_view")["detail"].text()->str(),
                testing::StartsWith("get all proxies failed, "));
}

}  // namespace
}  // namespace tolmo
