// The verdicts themselves are tested in libs/brask-tolmo-media-unlock.
#include <gmock/gmock.h>

#include "tests/program_home.h"
#include "tests/running_core.h"
#include "tests/support/web_servers.h"

namespace tolmo {
namespace {

TEST(MediaChecks, GoThroughTheCoreAndReportEachItem) {
    WebServer services({.headers = {{"Set-Cookie", "a=1"}}, .body = "loc=JP\n"});
    ProgramHome home;
    DrivenProgram program(home.path(), {.environment = {{"TOLMO_MEDIA_ORIGIN", services.url("")}}});
    program.shell("started");

    auto const pending = program.call("get_unlock_items");
    ASSERT_EQ(pending.list()->size(), 13);
    EXPECT_EQ(
        (*pending.list())[3],
        Mapping({{"name", "Claude"}, {"status", "Pending"}, {"region", Value()}, {"check_time", Value()}}));

    // The call answers with the whole list, while channel 1 brings the items singly; the loop
    // expects them there in the list's order.
    auto const items = program.call("check_media_unlock", {{"onComplete", "__CHANNEL__:1"}});
    ASSERT_EQ(items.list()->size(), 13);
    for (auto const& item : *items.list()) EXPECT_EQ(program.wait_for_message(1), item);
    // The server sets a cookie with its answers, so the last request of the whole check must send
    // one back.
    EXPECT_TRUE(find(services.requests().back().headers, "Cookie"));

    EXPECT_EQ(program.call("check_media_unlock_item", {{"name", "Claude"}})["region"], "🇯🇵JP");
    // A check of one item starts without the cookies of the check before.
    EXPECT_FALSE(find(services.requests().back().headers, "Cookie"));
    // Names are compared with their case: `Claude` is found, `claude` isn't.
    EXPECT_EQ(program.call_in_vain("check_media_unlock_item", {{"name", "claude"}}),
              "未知的流媒体检测项目: claude");
}

TEST(MediaChecks, AllHaveFailedAfterAMinuteWithoutAnswers) {
    WebServer services;
    services.hold(true);
    ProgramHome home;
    DrivenProgram program(home.path(), {.environment = {{"TOLMO_MEDIA_ORIGIN", services.url("")}}});
    program.shell("started");

    // Begun rather than called, since the answer comes only once the minute has passed, and a call
    // that waits for it would never reach `pass`.
    auto const call =
        program.begin({{"cmd", "check_media_unlock"}, {"args", Mapping{{"onComplete", "__CHANNEL__:1"}}}});
    services.requests(4);
    program.pass(std::chrono::seconds(60));
    auto const items = program.wait_for_answer(call)["ok"];
    ASSERT_EQ(items.list()->size(), 13);
    for (auto const& item : *items.list()) EXPECT_EQ(item["status"], "Failed");
}

}  // namespace
}  // namespace tolmo
