// How the page reaches the core, through the whole program.
#include <csignal>
#include <future>

#include <gmock/gmock.h>

#include "data/json.h"
#include "tests/running_core.h"
#include "tests/support/core_processes.h"
#include "tests/support/eventually.h"

namespace tolmo {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::SizeIs;
using testing::StartsWith;

// The names are chosen for what they do to a request path: "My Group" and "set 1" hold a space and
// "A/B" a slash, so a command that puts them there unencoded would ask for something else. The
// expected answers below quote this text, for instance mixed-port 17890 and the order of the nodes
// in "My Group", so a change here needs one there.
constexpr auto config = R"(
mixed-port: 17890
proxies: [{name: HK 01, type: socks5, server: a, port: 1}, {name: A/B, type: http, server: a, port: 1}]
proxy-providers: {sub: {type: inline, payload: [{name: S 1, type: socks5, server: a, port: 1}]}}
proxy-groups:
  - {name: My Group, type: select, proxies: [HK 01, DIRECT]}
  - {name: Fast, type: url-test, proxies: [HK 01, A/B], url: "http://test/"}
rule-providers: {set 1: {type: inline, behavior: domain, payload: [a.com]}}
rules: ["RULE-SET,set 1,DIRECT", "MATCH,REJECT"]
)";

// Each test drives a whole program together with its core and looks at both ends: call() gives
// what the page would get, while requests() and the journal show what has arrived at the core.
class CoreApi : public testing::Test {
protected:
    // What the page gets, or what its call is rejected with.
    std::string call(std::string_view command, Mapping arguments = {}) {
        auto answer =
            program.ask({{"cmd", fmt::format("plugin:mihomo|{}", command)}, {"args", std::move(arguments)}});
        // The test is for the key "ok" and not for a value, because many commands succeed with
        // null. Such a success comes out as the four letters null, and a refusal as its text in
        // quotes.
        return write_json(answer[answer.mapping()->contains("ok") ? "ok" : "err"]);
    }
    // Asks a core that answers so.
    std::string call_with_answer(std::string_view answer, std::string_view command, Mapping arguments = {}) {
        // The doubled braces leave one pair around the answer: "status: 404, message: x" becomes
        // "answers: [{status: 404, message: x}]". The plan still holds after the call, so a test
        // that wants ordinary answers again must plan an empty text.
        core.plan(fmt::format("answers: [{{{}}}]", answer));
        return call(command, std::move(arguments));
    }
    // Without those that the program itself may make at any time.
    std::vector<std::string> requests() const {
        // An entry is the method, the target and the body, with a space between them, so one
        // without a body ends in a space. The first three removals compare whole entries: "GET
        // /group " goes, but "GET /group/Fast " stays.
        auto all = core.requests();
        std::erase(all, "GET /configs ");
        std::erase(all, "GET /connections ");
        std::erase(all, "GET /group ");
        // This one goes by the beginning, so a test can't count on seeing that the core was asked
        // for a single node. A PUT to the same path is kept.
        std::erase_if(all, [](std::string const& one) { return one.starts_with("GET /proxies/"); });
        return all;
    }

    // The core is built from the program, so the program must be declared first. It is then also
    // the last of the two to be destroyed.
    DrivenProgram program;
    RunningCore core{program, config, "history: 1"};
};

// The cases run in the order of the table against one and the same program, so a later one meets
// what the earlier ones have left, such as the feeds that "clear_all_ws_connections" ends. Only
// the beginning of an answer is compared, because what follows can differ from run to run.
TEST_F(CoreApi, TheCoreUnderstandsEveryCommand) {
    Mapping const group{{"groupName", "My Group"}}, provider{{"providerName", "sub"}},
        node{{"proxyName", "A/B"}};
    // The mapping is taken by value, so that "group", "provider" and "node" stay as they are for
    // the other cases.
    auto with = [](Mapping arguments, std::initializer_list<Entry> more) {
        for (auto const& [key, value] : more) arguments.set(key, value);
        return arguments;
    };
    Entry const address{"testUrl", "http://test/"}, time{"timeout", 5000}, page{"onMessage", "__CHANNEL__:7"};
    std::tuple<std::string_view, Mapping, std::string_view> const cases[] = {
        {"get_version", {}, R"({"meta":true,"version":)"},
        {"flush_fakeip", {}, "null"},
        {"flush_dns", {}, "null"},
        {"get_connections", {}, R"({"downloadTotal":0,"uploadTotal":0,"connections":null,"memory":)"},
        {"close_all_connections", {}, "null"},
        {"close_connection", {{"connectionId", "0a1b-x"}}, "null"},
        {"get_groups", {}, R"({"proxies":[{"all":[)"},
        {"get_group_by_name", group, R"({"all":["HK 01","DIRECT"],)"},
        {"delay_group", with(group, {address, time, {"keepFixed", false}}), R"({"HK 01":)"},
        {"get_proxy_providers", {}, R"({"providers":{)"},
        {"get_proxy_provider_by_name", provider, R"({"name":"sub","type":"Proxy","vehicleType":"Inline",)"},
        {"update_proxy_provider", provider, "null"},
        {"healthcheck_proxy_provider", provider, "null"},
        {"healthcheck_node_in_provider", with(provider, {{"proxyName", "S 1"}, address, time}),
         R"({"delay":)"},
        {"get_proxies", {}, R"({"proxies":{)"},
        {"get_proxy_by_name", node, R"({"id":)"},
        {"select_node_for_group", with(group, {{"node", "DIRECT"}}), "null"},
        {"unfixed_proxy", {{"groupName", "Fast"}}, "null"},
        {"delay_proxy_by_name", with(node, {address, time}), R"({"delay":)"},
        {"get_rules",
         {},
         R"({"rules":[{"type":"RuleSet","index":0,"payload":"set 1","proxy":"DIRECT","size":)"},
        {"get_rule_providers", {}, R"({"providers":{"set 1":{"behavior":"Domain",)"},
        {"update_rule_provider", {{"providerName", "set 1"}}, "null"},
        {"get_base_config", {}, R"({"port":0,"socksPort":0,"redirPort":0,"tproxyPort":0,"mixedPort":17890,)"},
        {"reload_config",
         {{"force", true}, {"configPath", (program.home() / "core/config.yaml").string()}},
         "null"},
        {"patch_base_config", {{"data", Mapping{{"mode", "global"}}}}, "null"},
        {"update_geo", {}, "null"},
        {"upgrade_core", {{"channel", "release"}, {"force", false}}, "null"},
        {"upgrade_ui", {}, "null"},
        {"upgrade_geo", {}, "null"},
        {"ws_traffic", {page}, "\""},
        {"ws_memory", {page}, "\""},
        {"ws_connections", {page}, "\""},
        {"ws_connections_count", {page}, "\""},
        {"ws_logs", {{"level", "debug"}, page}, "\""},
        {"clear_all_ws_connections", {}, "null"},
        {"update_controller", {}, "null"},
        {"update_secret", {}, "null"},
        {"restart", {}, "null"},
    };
    for (auto const& [command, arguments, answer] : cases)
        EXPECT_THAT(call(command, arguments), StartsWith(answer)) << command;
    EXPECT_THAT(core.requests(), testing::Contains("GET /logs?level=debug "));
    // A header that isn't there reads as the null value, so this fails for a request that carries
    // an Authorization header.
    for (auto const& request : core.journal("request"))
        EXPECT_EQ(request["headers"]["Authorization"], Value()) << write_json(request);
}

// With "keepFixed", the program first asks the group which node is fixed, then has the delays
// measured and finally chooses that node again. The URL "x:" shows that the query is encoded, as
// its colon arrives as %3A.
TEST_F(CoreApi, ATestOfAGroupKeepsItsFixedNode) {
    call("select_node_for_group", {{"groupName", "Fast"}, {"node", "A/B"}});
    Mapping const arguments{{"groupName", "Fast"}, {"testUrl", "x:"}, {"timeout", 900}, {"keepFixed", true}};
    EXPECT_THAT(call("delay_group", arguments), HasSubstr(R"("A/B":)"));
    EXPECT_THAT(requests(), ElementsAre(R"(PUT /proxies/Fast {"name":"A/B"})", "GET /group/Fast ",
                                        "GET /group/Fast/delay?url=x%3A&timeout=900 ",
                                        R"(PUT /proxies/Fast {"name":"A/B"})"));

    // The node has to be chosen again also if the measurement fails, or else a timeout would cost
    // the user the choice.
    EXPECT_EQ(
        call_with_answer("request: GET /group/Fast/delay, status: 504, message: x", "delay_group", arguments),
        R"("Failed Response, x")");
    // Four requests from before and three from this call: the question, the failed measurement and
    // the choice.
    EXPECT_THAT(requests(), SizeIs(7));
    EXPECT_EQ(requests().back(), R"(PUT /proxies/Fast {"name":"A/B"})");
}

TEST_F(CoreApi, ThePageHearsWhyTheCoreRefuses) {
    // A channel comes either as a bare name, like "release" in the table above, or as a mapping
    // with the name as its key. This is the second form.
    Mapping const upgrade{{"channel", Mapping{{"auto", Value()}}}, {"force", true}};
    EXPECT_EQ(call_with_answer("status: 404, message: x", "get_rules"), R"("Failed Response, x")");
    // A refusal without a message still gets the usual beginning, with nothing after the comma.
    EXPECT_EQ(call_with_answer("status: 500, body: '{}'", "restart"), R"("Failed Response, ")");
    EXPECT_THAT(call_with_answer("status: 500, body: oops", "flush_dns"),
                StartsWith(R"("Failed Response, flush dns cache failed, )"));
    // The core's text is recognised in spite of its capitals and the version behind it, and the
    // page gets a constant one. Another text, as in the next case, is passed on as it is.
    EXPECT_EQ(
        call_with_answer("status: 500, message: Already Using Latest Version v2", "upgrade_core", upgrade),
        R"("Failed Response, already using latest version")");
    EXPECT_EQ(call_with_answer("status: 500, message: 'No'", "upgrade_core", upgrade),
              R"("Failed Response, No")");
    // The status is a success, but 65536 is one more than the largest port, so the answer can't be
    // decoded.
    EXPECT_EQ(call_with_answer("status: 200, body: '{\"mixed-port\":65536}'", "get_base_config"),
              R"("error decoding response body")");
}

TEST_F(CoreApi, AnAnswerCantHurtTheProgram) {
    // A parser that calls itself for each bracket would use up its stack on a million of them and
    // take the program down. Here it must end in an ordinary error.
    std::string const nested(1'000'000, '[');
    EXPECT_EQ(call_with_answer(fmt::format("status: 200, body: '{{\"x\":{}'", nested), "get_rules"),
              R"("error decoding response body")");
    core.plan("");
    EXPECT_THAT(call("get_rules"), StartsWith(R"({"rules":[)"));
}

TEST_F(CoreApi, WrongCallsNeverReachTheCore) {
    // Each case fails in the program's own check of the arguments. The numbers lie just outside
    // their types or well beyond: 4294967296 is 2^32, one too many for u32, and 70000 exceeds the
    // 65535 of u16. Names count with their capitals, so "proxyname", "Info" and "get_Proxies" are
    // all wrong, while the level "info" passes and only the channel after it fails.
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
    EXPECT_THAT(requests(), testing::IsEmpty());
}

TEST_F(CoreApi, FeedsReachThePageAndEndOnRequest) {
    // This goes past the fixture's call(), because the id is needed as a value for the next calls
    // and not as JSON text.
    auto id = program.call("plugin:mihomo|ws_connections_count", {{"onMessage", "__CHANNEL__:7"}});
    EXPECT_EQ(program.wait_for_message(7), Value(Mapping{{"count", 0}}));
    EXPECT_EQ(call("ws_disconnect", {{"id", id}, {"forceTimeout", 500}}), "null");
    EXPECT_TRUE(eventually([&] { return !core.journal("feed-end").empty(); }));
    // The id is forgotten once its feed has been ended, so a second request for it is an error
    // that names it.
    EXPECT_EQ(call("ws_disconnect", {{"id", id}}),
              fmt::format(R"("Connection not found for the given id: {}")", *id.text()));
    auto ends = core.journal("feed-end");
    ASSERT_THAT(ends, SizeIs(1));
    // 1000 is the code of a normal closure in the WebSocket protocol. The core is told properly
    // and doesn't just lose the connection.
    EXPECT_EQ(ends[0]["close"], Value(1000));
    EXPECT_EQ(ends[0]["reason"], Value("Disconnected by client"));
}

// With a "forceTimeout" of 0 the call returns without waiting for the core's part of the closing.
// Each of the twenty feeds must still reach its end at the core a little later.
TEST_F(CoreApi, FeedsThatAreLeftWithoutWaitingKeepNothingOpen) {
    constexpr std::size_t feeds = 20;
    for (std::size_t i = 0; i < feeds; ++i) {
        auto id = program.call("plugin:mihomo|ws_logs", {{"level", "error"}, {"onMessage", "__CHANNEL__:7"}});
        EXPECT_EQ(call("ws_disconnect", {{"id", id}, {"forceTimeout", 0}}), "null");
    }
    EXPECT_TRUE(eventually([&] { return core.journal("feed-end").size() == feeds; }));
}

TEST_F(CoreApi, AllFeedsEndAtOnceThoughTheCoreHangs) {
    for (auto command : {"ws_traffic", "ws_memory", "ws_connections", "ws_connections_count"})
        call(command, {{"onMessage", "__CHANNEL__:7"}});
    // A frozen core can't take part in closing a feed, so a program that waited for it would be
    // held up by each of the four.
    freeze(core.pid());
    auto begin = std::chrono::steady_clock::now();
    EXPECT_EQ(call("clear_all_ws_connections"), "null");
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 4s * slowness);  // a request waits for five
    // The core can write its journal only once it runs again, so this has to come before the ends
    // are counted.
    kill(core.pid(), SIGCONT);
    EXPECT_TRUE(eventually([&] { return core.journal("feed-end").size() == 4; }));
    // No close code arrives, unlike the 1000 after an ordinary disconnect: the connections were
    // simply dropped.
    EXPECT_THAT(core.journal("feed-end"),
                testing::AllOf(SizeIs(4), testing::Each(testing::ResultOf(
                                              [](Value const& end) { return end["close"]; }, Value()))));
}

TEST_F(CoreApi, ANewCoreOnTheOldSocketIsReachedAtOnce) {
    core.plan("answers: [{request: GET /rules, silent: true}]");
    // The call blocks until the core is gone, so it needs a thread of its own while the test kills
    // the core.
    auto waiting = std::async(std::launch::async, [&] { return call("get_rules"); });
    ASSERT_TRUE(eventually([&] { return !core.requests().empty(); }));
    auto begin = std::chrono::steady_clock::now();
    core.kill();
    EXPECT_THAT(waiting.get(), StartsWith("\""));
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 4s * slowness);
    core.start();
    EXPECT_THAT(call("get_version"), StartsWith(R"({"meta":true,)"));
}

}  // namespace
}  // namespace tolmo
