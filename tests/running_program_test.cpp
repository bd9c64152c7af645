// The program's main job: it runs the core with the user's profile, and the page uses it.
#include <future>
#include <set>

#include <gmock/gmock.h>

#include "data/json.h"
#include "http/client.h"
#include "tests/program_home.h"
#include "tests/running_core.h"
#include "tests/support/eventually.h"
#include "tests/support/web_servers.h"

namespace tolmo {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

// Gives a test a home with one local profile, L1, in which Main can use the group Video and the
// sole rule leads to Main. The test body makes the DrivenProgram itself, after it has changed what
// it wants to differ, because these files have to be there before the program starts.
class RunningProgram : public testing::Test {
protected:
    RunningProgram() {
        home.write("profiles.yaml", "current: L1\nitems: [{uid: L1, type: local, name: P, file: L1.yaml}]\n");
        home.write("profiles/L1.yaml", R"(
proxies:
  - {name: HK 01, type: socks5, server: a, port: 1}
  - {name: HK 02, type: socks5, server: a, port: 1}
proxy-groups:
  - {name: Main, type: select, proxies: [HK 01, HK 02, Video]}
  - {name: Auto, type: url-test, proxies: [HK 01, HK 02], url: "http://test/"}
  - {name: Video, type: select, proxies: [HK 01, HK 02]}
rules: ["MATCH,Main"]
)");
        home.plan_core("history: 1");  // so that no group forgets an untested node
    }

    // What the core has been told to change since the last look.
    std::string changes() {
        // The journal is read anew from its beginning, and seen_ tells how many requests earlier
        // calls have passed. GET requests are passed too but not returned. A call whose result is
        // dropped thus sets the starting point for the next one.
        std::string all;
        auto const requests = core_journal(home.path(), "request");
        for (; seen_ < requests.size(); ++seen_)
            if (auto const& method = *requests[seen_]["method"].text(); method != "GET")
                all += fmt::format("{} {} {}\n", method, *requests[seen_]["target"].text(),
                                   *requests[seen_]["body"].text());
        return all;
    }

    // As a member of the fixture it outlives the program in the test body, which works in this
    // folder.
    ProgramHome home;

private:
    std::size_t seen_ = 0;
};

// The groups with what they use, as the page gets them.
std::string groups(DrivenProgram& program) {
    // For the fixture's profile this gives "Main: HK 01, Auto: HK 01, Video: HK 01, runtime". The
    // last word is the view's orderSource.
    std::string all;
    auto const view = program.call("get_proxy_view");
    for (auto const& group : *view["groups"].list())
        all += fmt::format("{}: {}, ", *group["name"].text(), *group["now"].text());
    return all + view["orderSource"].text()->str();
}

TEST_F(RunningProgram, UsesTheNodesThatTheUserChooses) {
    DrivenProgram program(home.path());
    program.shell("started");
    EXPECT_EQ(groups(program), "Main: HK 01, Auto: HK 01, Video: HK 01, runtime");
    // The defaults must have been sent before changes() is called to forget them, or they would
    // turn up in the first comparison.
    program.wait_for_event("tolmo://refresh-proxy-config");
    changes();  // each group has been told its default
    // Waits for the refresh after the call, so that the requests that follow from a choice are in
    // the journal before changes() reads it.
    auto choose = [&](std::string_view group, std::string_view node, bool unfix = false) {
        program.call("switch_proxy_node", {{"groupName", group}, {"proxyName", node}, {"unfix", unfix}});
        program.wait_for_event("tolmo://refresh-proxy-config");
    };

    choose("Main", "HK 02");
    EXPECT_EQ(changes(), "PUT /proxies/Main {\"name\":\"HK 02\"}\n");
    choose("Video", "HK 02");
    // The rule leads to Main, which uses HK 02 at this point, so nothing would reach Video. The
    // program therefore sets Video first and then points Main at it.
    EXPECT_EQ(changes(), "PUT /proxies/Video {\"name\":\"HK 02\"}\nPUT /proxies/Main {\"name\":\"Video\"}\n")
        << "no rule led there";
    choose("Auto", "HK 02");
    choose("Auto", "", true);
    // Auto is a url-test group, which picks by itself. A choice pins a node there, and unfix with
    // an empty name takes the pin away by a DELETE. Main stays as it is, for Auto isn't among its
    // members.
    EXPECT_EQ(changes(), "PUT /proxies/Auto {\"name\":\"HK 02\"}\nDELETE /proxies/Auto \n");
    EXPECT_THAT(groups(program), StartsWith("Main: Video, "));
    // The choice in Video is saved, and so is the change of Main that followed from it.
    EXPECT_THAT(home.read("profiles.yaml"),
                HasSubstr("selected:\n  - name: Main\n    now: Video\n  - name: Video\n    now: HK 02\n"));

    // A group that the core doesn't know makes the call fail, with the core's refusal in the
    // detail.
    EXPECT_EQ(
        program.call_in_vain("switch_proxy_node",
                             {{"groupName", "None"}, {"proxyName", "HK 01"}, {"unfix", false}})["detail"],
        Value("Failed Response, Resource not found"));
}

TEST_F(RunningProgram, DoesNotRememberANodeThatTheCoreDropsAtOnce) {
    home.write("profiles/L1.yaml",
               "proxies: [{name: A, type: socks5, server: a, port: 1}, {name: B, type: socks5, server: a, "
               "port: 1}]\n"
               "proxy-groups: [{name: Safe, type: fallback, proxies: [A, B], url: 'http://test/'}]\n");
    // The group is of the type fallback, which leaves a node that doesn't answer, so B can't stay
    // chosen.
    home.plan_core("dead: [B]");
    DrivenProgram program(home.path());
    program.shell("started");
    Mapping const choice{{"groupName", "Safe"}, {"proxyName", "B"}, {"unfix", false}};
    EXPECT_THAT(program.call_in_vain("switch_proxy_node", choice)["detail"].text()->str(),
                HasSubstr("B doesn't answer"));
    // The choice did reach the core, so the call fails by what became of it and not by a check
    // beforehand. Nothing of it may be saved in the profile.
    EXPECT_THAT(changes(), testing::EndsWith("PUT /proxies/Safe {\"name\":\"B\"}\n"));
    EXPECT_THAT(home.read("profiles.yaml"), testing::Not(HasSubstr("selected")));
}

TEST_F(RunningProgram, DoesNotTakeANodeThatIsReachedThroughItsGroup) {
    auto const choice = [](std::string_view group, std::string_view node) {
        return Mapping{{"groupName", group}, {"proxyName", node}, {"unfix", false}};
    };
    // The choices made in a round are saved into profiles.yaml. Writing back this first state lets
    // the second round start without them.
    auto const list = home.read("profiles.yaml");
    // B is reached through Main in both profiles. In the first it is a proxy of the profile
    // itself, in the second it comes from a provider, where its dialer-proxy has to be found as
    // well.
    for (std::string const nodes : {R"(
proxies: [{name: A, type: socks5, server: a, port: 1}, {name: B, type: socks5, server: a, port: 1, dialer-proxy: Main}]
proxy-groups: [{name: Main, type: select, proxies: [A, All]}, {name: All, type: select, proxies: [A, B]}]
)",
                                    R"(
proxies: [{name: A, type: socks5, server: a, port: 1}]
proxy-providers: {L: {type: inline, payload: [{name: B, type: socks5, server: a, port: 1, dialer-proxy: Main}]}}
proxy-groups: [{name: Main, type: select, proxies: [A, All]}, {name: All, type: select, proxies: [A], use: [L]}]
)"}) {
        home.write("profiles.yaml", list);
        home.write("profiles/L1.yaml", nodes);
        DrivenProgram program(home.path());
        program.shell("started");
        program.call("switch_proxy_node", choice("All", "B"));
        // All uses B here, so Main using All would close a ring: Main, All, B, and Main again.
        EXPECT_EQ(program.call_in_vain("switch_proxy_node", choice("Main", "All"))["detail"],
                  "All leads back to the group Main, by a node that is reached through it");
        program.call("switch_proxy_node", choice("All", "A"));
        program.call("switch_proxy_node", choice("Main", "All"));
        // The same ring from its other end. Main could take All while that used A, so now it is
        // the choice of B that has to be refused.
        program.call_in_vain("switch_proxy_node", choice("All", "B"));
        EXPECT_EQ(groups(program), "Main: All, All: A, runtime");
    }
}

TEST_F(RunningProgram, KnowsNodesOfOneNameByTheirProviders) {
    home.write("profiles/L1.yaml", R"(
proxies: [{name: Own, type: socks5, server: a, port: 1}, {name: X, type: http, server: a, port: 1}]
proxy-providers:
  P1: {type: inline, payload: [{name: Same, type: dns}]}
  P2: {type: inline, payload: [{name: Same, type: direct}, {name: X, type: direct}]}
proxy-groups: [{name: Main, type: select, proxies: [Own, X], use: [P2, P1]}]
)");
    home.plan_core("dead: [Own]");
    DrivenProgram program(home.path());
    program.shell("started");
    for (int reply = 0; reply < 4; ++reply) {  // the core's list has another node of each name in each reply
        auto const view = program.call("get_proxy_view");
        std::string types;
        for (auto const& member : *(*view["groups"].list())[0]["members"].list())
            types += fmt::format("{} ", *view["records"][member["recordId"].text()->view()]["type"].text());
        // The members are Own and X, then the nodes of P2, then that of P1, in the order of `use`.
        // The two nodes named Same keep their own types, Direct and Dns. The X of P2 is shown as
        // Http, the type of the profile's own proxy of that name, although its provider says
        // direct.
        EXPECT_EQ(types, "Socks5 Http Direct Http Dns ");
        // Both nodes named Same belong to providers, so neither may be listed as standing alone.
        for (auto const& id : *view["standalone"].list())
            EXPECT_NE(view["records"][id.text()->view()]["name"], Value("Same"));
    }

    // The name is enough for a proxy or group of the profile, while Same exists twice and needs
    // its provider.
    Value const nodes = List::of(Mapping{{"name", "Own"}}, Mapping{{"name", "Main"}},
                                 Mapping{{"name", "Same"}, {"providerName", "P1"}});
    program.call(
        "test_nodes",
        {{"nodes", nodes}, {"testUrl", "http://test/"}, {"timeout", 60'000}, {"onDelays", "__CHANNEL__:7"}});
    std::map<std::int64_t, std::int64_t> delays;
    // Results arrive in batches on channel 7, the number in onDelays. They are sorted by their
    // index, so the order in which the tests finish doesn't matter.
    while (delays.size() < 3) {
        auto const batch = program.wait_for_message(7);
        for (auto const& one : *batch.list()) delays[*one["index"].integer()] = *one["delay"].integer();
    }
    // 0 stands for a node that doesn't answer, as the plan says of Own. Main gets the same since
    // it uses Own, and the node of P1 has a real delay.
    EXPECT_EQ(delays[0], 0);
    EXPECT_EQ(delays[1], 0) << "the group uses the first node";
    EXPECT_GT(delays[2], 0);
    // Asks in another order than the test ran, with a name that no list has. The answers follow
    // the order of this question, with null in the place of Gone.
    Value const known = List::of(Mapping{{"name", "Gone"}}, Mapping{{"name", "Own"}},
                                 Mapping{{"name", "Same"}, {"providerName", "P1"}});
    auto const latest = program.call("get_latest_delays", {{"nodes", known}});
    EXPECT_EQ((*latest.list())[0], Value());
    EXPECT_EQ((*latest.list())[1]["delay"], Value(0));
    EXPECT_EQ((*latest.list())[2]["delay"], Value(delays[2]));
}

TEST_F(RunningProgram, TellsBrieflyWhetherItsListsHaveChanged) {
    DrivenProgram program(home.path());
    program.shell("started");
    program.wait_for_event("tolmo://refresh-proxy-config");
    // The first revision is that of the profile's lists, the second that of the groups' choices.
    // They are compared apart because one can change without the other.
    auto revisions = [&] {
        auto const lists = program.call("get_lists_revision");
        EXPECT_EQ(lists["profile"], Value("L1"));
        return std::pair(lists["revision"], program.call("get_group_choices")["revision"]);
    };
    auto const before = revisions();
    program.call("switch_proxy_node", {{"groupName", "Main"}, {"proxyName", "HK 02"}, {"unfix", false}});
    program.call("patch_brask_mode", {{"payload", "direct"}});
    // Neither a chosen node nor the mode changes what the lists contain, so both revisions stay.
    // The new choice is still in the answer itself, as the next line checks.
    EXPECT_EQ(revisions(), before);
    EXPECT_THAT(write_json(program.call("get_group_choices")), HasSubstr(R"("name":"Main","now":"HK 02")"));

    auto save = [&](std::string_view text) {
        program.call("save_profile_file", {{"index", "L1"}, {"fileData", text}});
    };
    // Other groups and other rules, so both revisions have to change.
    save("proxy-groups: [{name: Main, type: select, proxies: [DIRECT]}]\nrules: ['MATCH,DIRECT']");
    auto const after = revisions();
    EXPECT_NE(after.first, before.first);
    EXPECT_NE(after.second, before.second);
    // The groups are the same as before and just the rule differs: the first revision changes, the
    // second stays, and `rest` names the group that MATCH now leads to.
    save("proxy-groups: [{name: Main, type: select, proxies: [DIRECT]}]\nrules: ['MATCH,Main']");
    EXPECT_NE(revisions().first, after.first);
    EXPECT_EQ(program.call("get_lists_revision")["rest"], Value("Main"));
    EXPECT_EQ(revisions().second, after.second);
    EXPECT_EQ(program.call("get_profile_entries", {{"index", "L1"}, {"list", "proxy-groups"}}),
              Value(List::of("Main")));
    EXPECT_EQ(program.call("get_profile_entries", {{"index", "L1"}, {"list", "rules"}}),
              Value(List::of("MATCH,Main")));
}

TEST_F(RunningProgram, ClosesThePreviousNodesConnectionsSideBySide) {
    home.write("profiles/L1.yaml", "proxy-groups: [{name: Main, type: select, proxies: [REJECT, DIRECT]}]");
    // The core notes a DELETE but doesn't answer it. Closing one connection after another would
    // get stuck at the first, so twelve noted requests show that they were sent without waiting
    // for each other.
    home.plan_core(
        "{connections: 12, through: Main, answers: [{request: DELETE /connections, silent: true}]}");
    DrivenProgram program(home.path());
    program.shell("started");
    // REJECT comes first in the group, so DIRECT is chosen before it. The step back then leaves a
    // node that has connections to close.
    for (auto node : {"DIRECT", "REJECT"})  // all connections go through DIRECT
        program.call("switch_proxy_node", {{"groupName", "Main"}, {"proxyName", node}, {"unfix", false}});
    auto const is_close = [](Value const& request) { return request["method"] == "DELETE"; };
    auto const closes = [&] { return std::ranges::count_if(core_journal(home.path(), "request"), is_close); };
    EXPECT_TRUE(eventually([&] { return closes() >= 12; })) << closes();
}

TEST_F(RunningProgram, TakesSingleSettingsWithoutACheckAndItsFileFollows) {
    DrivenProgram program(home.path());
    program.shell("started");
    auto const patch = [&](Mapping settings) {
        return program.ask(
            {{"cmd", "patch_brask_config"}, {"args", Mapping{{"payload", std::move(settings)}}}});
    };
    // From here on the core's check refuses, so a setting that is taken can't have gone through
    // it.
    home.plan_core("check: {exit: 1, out: refused}");
    std::filesystem::remove(home / ".accepted-config");
    changes();
    EXPECT_EQ(patch({{"allow-lan", true}, {"log-level", "debug"}})["err"], Value());
    // Both settings go out in one request, straight to the running core.
    EXPECT_EQ(changes(), "PATCH /configs {\"allow-lan\":true,\"log-level\":\"debug\"}\n");
    // The file is written after the answer, so the test has to wait for it.
    EXPECT_TRUE(eventually([&] { return home.document("brask-tolmo.yaml")["allow-lan"] == Value(true); }));

    // This setting does go through the check and gets its refusal. The log level taken before must
    // survive that.
    EXPECT_THAT(write_json(patch({{"unified-delay", false}})["err"]), HasSubstr("refused"));
    EXPECT_EQ(program.call("plugin:mihomo|get_base_config")["logLevel"], Value("DEBUG"));
}

TEST_F(RunningProgram, SwitchesTheMode) {
    DrivenProgram program(home.path());
    program.shell("started");
    // Drops the events of the start, so that the wait below meets the one that this switch causes.
    program.discard_events();
    EXPECT_EQ(program.call("plugin:mihomo|get_proxy_by_name", {{"proxyName", "GLOBAL"}})["now"],
              Value("Main"));
    changes();
    program.call("patch_brask_mode", {{"payload", "global"}});
    program.wait_for_event("tolmo://refresh-brask-config");
    // Compares just the beginning, since further requests may follow the change of mode.
    EXPECT_THAT(changes(), StartsWith("PATCH /configs {\"mode\":\"global\"}\n"));
    EXPECT_EQ(program.call("get_brask_mode"), Value("global"));
    EXPECT_EQ(home.document("config.yaml")["mode"], Value("global"));

    // A mode that can't be saved counts until the end, and is shown.
    std::filesystem::remove(home / "config.yaml");
    // A folder that isn't empty can't be replaced by a file, so saving fails under this name.
    create_directories(home / "config.yaml/in the way");
    program.call("patch_brask_mode", {{"payload", "direct"}});
    program.wait_for_event("tolmo://refresh-brask-config");
    EXPECT_EQ(program.call("get_brask_mode"), Value("direct"));

    // Now the core itself refuses, unlike above, where just the saving failed. Its message `no`
    // appears in the detail and as a value of its own, and the mode stays as it was.
    home.plan_core("answers: [{request: PATCH, status: 400, message: no}]");
    EXPECT_EQ(
        write_json(program.call_in_vain("patch_brask_mode", {{"payload", "none"}})),
        R"({"code":"BRASK_MODE_UPDATE_FAILED","detail":"Failed Response, no","fault":{"values":{"said":"no"}}})");
    EXPECT_EQ(program.call("get_brask_mode"), Value("direct"));
}

TEST_F(RunningProgram, SwitchesTheProfileIfTheCoreCanRunWithIt) {
    home.write("profiles.yaml", R"(current: L1
items:
- {uid: L1, type: local, file: L1.yaml}
- {uid: L2, type: local, file: L2.yaml}
- {uid: L3, type: local, file: L3.yaml}
)");
    home.write("profiles/L2.yaml", "proxy-groups: [{name: Other, type: select, proxies: [DIRECT]}]");
    // Two proxies share a name, which makes this a config that the core can't run with.
    home.write("profiles/L3.yaml", "proxies: [{name: a, type: direct}, {name: a, type: direct}]");
    DrivenProgram program(home.path());
    program.shell("started");
    auto switch_to = [&](std::string_view uid) {
        return program.call("patch_profiles_config", {{"profiles", Mapping{{"current", uid}}}});
    };
    EXPECT_EQ(switch_to("L2"), Value(Mapping{{"status", "valid"}}));
    EXPECT_EQ(program.wait_for_event("profile-changed"), Value("L2"));
    EXPECT_EQ(groups(program), "Other: DIRECT, runtime");
    EXPECT_EQ(home.document("profiles.yaml")["current"], Value("L2"));

    changes();
    EXPECT_EQ(switch_to("L2"), Value(Mapping{{"status", "valid"}}));
    // Switching to the current profile is answered as valid, but the core is told nothing, so its
    // connections aren't disturbed.
    EXPECT_EQ(changes(), "");

    // A profile that can't be used isn't an error of the call: the answer has a status. The groups
    // and the saved current profile remain those of L2.
    EXPECT_EQ(switch_to("L3")["status"], Value("invalid"));
    EXPECT_EQ(groups(program), "Other: DIRECT, runtime");
    EXPECT_EQ(program.call("get_profiles")["current"], Value("L2"));
}

TEST_F(RunningProgram, AnotherProfileClosesAllConnectionsAndAnotherNodeOnlyItsGroups) {
    home.write("profiles.yaml",
               "{current: L1, items: [{uid: L1, type: local, file: L1.yaml}, {uid: L2, type: local, file: "
               "L2.yaml}]}");
    home.write(
        "profiles/L2.yaml",
        "{proxy-groups: [{name: Main, type: select, proxies: [DIRECT, REJECT]}], rules: ['MATCH,Main']}");
    home.plan_core("connections: 3");  // which a rule has sent out directly
    DrivenProgram program(home.path());
    program.shell("started");
    WebServer server;
    // Replies are held back, so a download stays open until its connection is closed.
    server.hold(true);
    // Starts a download through the program's proxy port, runs the command, and expects the
    // download to fail, which shows that the connection was really cut.
    auto const end_a_download = [&](std::string_view command, Mapping const& arguments) {
        auto const before = server.requests(0).size();
        auto download = std::async(std::launch::async, [&] {
            return http::send({.url = server.url(), .proxy = "http://127.0.0.1:7897"},
                              Wait(std::chrono::minutes(5)))
                .ok();
        });
        // Waits until the server has got the new request. Otherwise the command could run before
        // there is a connection to close.
        server.requests(before + 1);
        program.call(command, arguments);
        EXPECT_FALSE(download.get());
    };
    // Counts the different connections that the core was told to close, by their targets.
    auto const closed = [&] {
        std::set<std::string> connections;  // the second look can meet one that is just being closed
        for (auto const& request : core_journal(home.path(), "request")) {
            auto const target = request["target"].text()->str();
            if (request["method"] == "DELETE" && target.starts_with("/connections/"))
                connections.insert(target);
        }
        return connections.size();
    };
    end_a_download("patch_profiles_config", {{"profiles", Mapping{{"current", "L2"}}}});
    // The three of the plan and the download, though the new profile has a group Main as well.
    EXPECT_TRUE(eventually([&] { return closed() == 4; })) << closed();
    end_a_download("switch_proxy_node", {{"groupName", "Main"}, {"proxyName", "REJECT"}, {"unfix", false}});
    // The switch within Main adds one, the second download, which the rule has sent through that
    // group.
    EXPECT_TRUE(eventually([&] { return closed() == 5; })) << closed();
}

TEST_F(RunningProgram, ClosesWhatWentOutDirectlyBeforeItsGroupHadNodes) {
    // The list server answers 503 at first, so the provider Late is empty and Main, which has no
    // other source, has no nodes.
    WebServer list({.status = 503}), site;
    home.write("profiles/L1.yaml", fmt::format(R"(
proxy-providers: {{Late: {{type: http, url: "{}", path: late.yaml}}}}
proxy-groups: [{{name: Main, type: select, use: [Late]}}]
rules: ['MATCH,Main']
)",
                                               list.url("/late")));
    DrivenProgram program(home.path());
    program.shell("started");
    site.hold(true);
    auto const download = std::async(std::launch::async, [&] {
        return http::send({.url = site.url(), .proxy = "http://127.0.0.1:7897"},
                          Wait(std::chrono::minutes(5)))
            .ok();
    });
    // The request has arrived, so the download went out although the group had no node to offer.
    site.requests(1);
    list.answer({{.body = "proxies: [{name: a, type: direct}]"}});
    program.call("plugin:mihomo|update_proxy_provider", {{"providerName", "Late"}});
    // The site still holds its reply and the download's own limit is five minutes, so being ready
    // within 40 seconds means that the connection was closed. slowness stretches the limit.
    EXPECT_EQ(download.wait_for(std::chrono::seconds(40) * slowness), std::future_status::ready);
}

TEST_F(RunningProgram, AChoiceAmidASwitchSparesNoConnectionOfTheFormerProfile) {
    home.write("profiles.yaml",
               "{current: L1, items: [{uid: L1, type: local, file: L1.yaml}, {uid: L2, type: local, file: "
               "L2.yaml}]}");
    // The groups are alike in both profiles but the rules differ: L1 sends the rest to Main, L2
    // straight to the node `a`.
    for (std::string const uid : {"L1", "L2"})
        home.write("profiles/" + uid + ".yaml",
                   "{proxies: [{name: a, type: direct}], proxy-groups: [{name: Main, type: select, proxies: "
                   "[DIRECT, a]}], rules: ['MATCH," +
                       std::string(uid == "L1" ? "Main" : "a") + "']}");
    home.plan_core("connections: 1");  // which goes directly, as a new one may in either profile
    DrivenProgram program(home.path());
    program.shell("started");
    // Written after the start, so that it slows down the load of the second profile and leaves
    // time for a choice amid it.
    home.plan_core("answers: [{request: PUT /configs, after: 1000}]");
    auto const change = program.begin(
        {{"cmd", "patch_profiles_config"}, {"args", Mapping{{"profiles", Mapping{{"current", "L2"}}}}}});
    // Neither profile has a group of this name, so it would be refused at rest. Being accepted
    // shows that the choice fell into the load.
    Mapping const choice{{"groupName", "Only in L1"}, {"proxyName", "a"}, {"unfix", false}};
    auto const choose = [&] { return program.ask({{"cmd", "switch_proxy_node"}, {"args", choice}}); };
    EXPECT_TRUE(eventually([&] { return choose()["err"] == Value(); })) << "is refused until the core loads";
    EXPECT_EQ(program.wait_for_answer(change)["err"], Value());
    // The former profile's connection has to be closed although a choice was made in the meantime.
    EXPECT_TRUE(eventually([&] {
        return std::ranges::any_of(core_journal(home.path(), "request"),
                                   [](Value const& request) { return request["method"] == "DELETE"; });
    }));
}

TEST_F(RunningProgram, ANodeChosenInOneProfileIsNotUsedByAnother) {
    home.write("profiles.yaml",
               "{current: L1, items: [{uid: L1, type: local, file: L1.yaml}, {uid: L2, type: local, file: "
               "L2.yaml}]}");
    // JP is neither the first member nor the node chosen in L1, so seeing it shows that L2 went by
    // its own default-selected.
    home.write(
        "profiles/L2.yaml",
        "{proxies: [{name: JP, type: ss, server: a, port: 1, cipher: none, password: x}], "
        "proxy-groups: [{name: Main, type: select, proxies: [REJECT, JP, DIRECT], default-selected: JP}]}");
    DrivenProgram program(home.path());
    program.shell("started");
    // Switches the profile and waits until Main shows the node. The comma in the comparison makes
    // sure that the whole name matches.
    auto const uses = [&](std::string_view uid, std::string_view node) {
        program.call("patch_profiles_config", {{"profiles", Mapping{{"current", uid}}}});
        return eventually([&] { return groups(program).starts_with(fmt::format("Main: {},", node)); });
    };
    program.call("switch_proxy_node", {{"groupName", "Main"}, {"proxyName", "HK 02"}, {"unfix", false}});
    EXPECT_TRUE(uses("L2", "JP"));
    program.call("switch_proxy_node", {{"groupName", "Main"}, {"proxyName", "DIRECT"}, {"unfix", false}});
    EXPECT_TRUE(uses("L1", "HK 02"));
    // L2 now comes back with the node chosen in it, which goes before its default JP.
    EXPECT_TRUE(uses("L2", "DIRECT"));
}

TEST_F(RunningProgram, ShowsWhatTheCoreDoes) {
    // The core prints this line. Its address has a token that must not be shown as it is.
    home.plan_core(R"(says: 'pull error: Get "http://a/b?token=hush": EOF')");
    DrivenProgram program(home.path());
    program.shell("started");
    program.call("plugin:mihomo|ws_traffic", {{"onMessage", "__CHANNEL__:7"}});
    // The channel's number, 7, ties the messages to the call that opened the stream.
    EXPECT_EQ(program.wait_for_message(7),
              Value(Mapping{{"up", 0}, {"down", 0}, {"upTotal", 0}, {"downTotal", 0}}));
    auto delay = program.call("plugin:mihomo|delay_proxy_by_name",
                              {{"proxyName", "HK 01"}, {"testUrl", "http://test/"}, {"timeout", 5000}});
    EXPECT_GT(delay["delay"].integer(), 0);
    EXPECT_THAT(write_json(program.call("get_brask_logs")), HasSubstr("127.0.0.1:7897"));
    // The core's output arrives in its own time, so this waits for it. The address stays readable
    // while the token is replaced by asterisks.
    EXPECT_TRUE(eventually(
        [&] { return write_json(program.call("get_brask_logs")).contains("http://a/b?token=***"); }));
    program.call("export_diagnostic_info");
    EXPECT_THAT(program.shell("state")["clipboard"].text()->str(), HasSubstr("\nRunning Mode: Sidecar\n"));
}

TEST_F(RunningProgram, SaysWhyTheCoreDoesNotStartUntilItDoes) {
    // The process runs, but its answer to the question for the version is an error, so it doesn't
    // count as ready.
    home.plan_core("answers: [{request: GET /version, status: 500}]");
    DrivenProgram program(home.path());
    program.shell("started");
    EXPECT_EQ(program.wait_for_event("tolmo://notice-message"), Value(List::of("core_start::error", "")));
    // The reason can be asked for after the notice as well, so a page that missed the event can
    // still show it.
    auto const failure = program.call("get_core_startup_error");
    EXPECT_EQ(failure["kind"], Value("startFailed"));
    EXPECT_THAT(failure["detail"].text()->str(), HasSubstr("Mihomo API did not become ready"));
    EXPECT_THAT(program.call_in_vain("get_proxy_view")["detail"].text()->str(),
                StartsWith("get all proxies failed, "));

    // The empty plan takes the error away. After a change of the config that succeeds, the stored
    // reason has to be gone too.
    home.plan_core("{}");
    program.call("patch_brask_config", {{"payload", Mapping{{"mode", "direct"}}}});
    EXPECT_EQ(program.call("get_core_startup_error"), Value());
}

}  // namespace
}  // namespace tolmo
