// How the page reaches the core.
#include <gmock/gmock.h>

#include "base/json.h"
#include "http/server.h"
#include "tests/driven_program.h"

namespace tolmo {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// A core that answers as the test says, by method and path, and notes what it is asked.
class CoreApi : public testing::Test {
protected:
    http::Answer answer(http::Incoming const& request) {
        std::lock_guard guard(mutex_);
        asked.push_back(fmt::format("{} {} {}", request.method, request.target, request.body));
        auto known = answers.find(
            fmt::format("{} {}", request.method, request.target.substr(0, request.target.find('?'))));
        return known == answers.end() ? http::Answer{.status = 204} : known->second;
    }
    std::string socket() {
        program.shell("started");  // then its folder is there
        return program.home() / "run/brask-tolmo/core.sock";
    }
    // What the page gets, or what its call is rejected with.
    std::string call(std::string_view command, Mapping arguments = {}) {
        meet_core();
        auto answer =
            program.ask({{"cmd", fmt::format("plugin:mihomo|{}", command)}, {"args", std::move(arguments)}});
        meet_core();
        return write_json(answer[answer.mapping()->contains("ok") ? "ok" : "err"]);
    }

    // The core's thread and the test's take turns, but only through another process.
    void meet_core() { std::lock_guard guard(mutex_); }

    DrivenProgram program;
    std::mutex mutex_;
    std::map<std::string, http::Answer> answers;
    std::vector<std::string> asked;
    http::Server core{http::Listener::local(socket()).take(),
                      [this](http::Incoming const& request, Wait const&) { return answer(request); }};
};

TEST_F(CoreApi, ATestOfAGroupKeepsItsFixedNode) {
    Mapping const arguments{
        {"groupName", "My Group"}, {"testUrl", "x:"}, {"timeout", 9}, {"keepFixed", true}};
    answers["GET /group/My%20Group"].body = R"({"fixed":"N"})";
    answers["GET /group/My%20Group/delay"].body = R"({"N":120,"M":0})";
    EXPECT_EQ(call("delay_group", arguments), R"({"N":120,"M":0})");
    EXPECT_THAT(asked,
                ElementsAre("GET /group/My%20Group ", "GET /group/My%20Group/delay?url=x%3A&timeout=9 ",
                            R"(PUT /proxies/My%20Group {"name":"N"})"));

    asked.clear();
    answers["GET /group/My%20Group/delay"] = {.status = 404, .body = R"({"message":"x"})"};
    EXPECT_EQ(call("delay_group", arguments), R"("Failed Response, x")");
    EXPECT_THAT(asked, testing::SizeIs(2));
}

TEST_F(CoreApi, APageSeesAnUpToDateCoreByOneText) {
    answers["POST /upgrade"] = {.status = 500, .body = R"({"message":"Already Using Latest Version v2"})"};
    EXPECT_EQ(call("upgrade_core", {{"channel", Mapping{{"auto", Value()}}}, {"force", true}}),
              R"("Failed Response, already using latest version")");
    EXPECT_THAT(asked, ElementsAre("POST /upgrade?channel=auto&force=true "));
    answers["POST /upgrade"].body = R"({"message":"No"})";
    EXPECT_EQ(call("upgrade_core", {{"channel", "alpha"}, {"force", false}}), R"("Failed Response, No")");
}

TEST_F(CoreApi, WrongCallsNeverReachTheCore) {
    std::tuple<std::string_view, Mapping, std::string_view> const cases[] = {
        {"get_proxy_by_name",
         {{"proxyname", "x"}},
         "command get_proxy_by_name missing required key proxyName"},
        {"get_proxy_by_name",
         {{"proxyName", 5}},
         "invalid args `proxyName` for command `get_proxy_by_name`: invalid type: integer `5`, expected a "
         "string"},
        {"delay_proxy_by_name",
         {{"proxyName", "x"}, {"testUrl", ""}, {"timeout", 4294967296}},
         "expected u32"},
        {"delay_proxy_by_name", {{"proxyName", "x"}}, "missing required key testUrl"},
        {"upgrade_core",
         {{"channel", "beta"}},
         "unknown variant `beta`, expected one of `release`, `alpha`, `auto`"},
        {"ws_logs", {{"level", "Info"}, {"onMessage", "__CHANNEL__:1"}}, "`ERROR`, `SILENT`, `debug`"},
        {"ws_logs", {{"level", "info"}, {"onMessage", "12"}}, "invalid channel value `12`"},
        {"ws_disconnect",
         {{"id", "x"}},
         "invalid args `id` for command `ws_disconnect`: UUID parsing failed: "},
        {"update_controller", {{"host", "x"}, {"port", 70000}}, "expected u16"},
        {"get_Proxies", {}, "not allowed"},
    };
    for (auto const& [command, arguments, problem] : cases)
        EXPECT_THAT(call(command, arguments), HasSubstr(problem)) << command;
    EXPECT_EQ(call("update_controller"), "null");
    EXPECT_THAT(asked, testing::IsEmpty());
}

}  // namespace
}  // namespace tolmo
