// The way from a profile to the configuration that the core runs with.
#include <gmock/gmock.h>

#include <csignal>

#include "brask-tolmo-config-render/chosen_nodes.h"
#include "data/json.h"
#include "tests/program_home.h"
#include "tests/running_core.h"
#include "tests/support/core_processes.h"
#include "tests/support/eventually.h"
#include "tests/support/geo_data.h"

namespace tolmo {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::SizeIs;

// The tests run a whole program on a home directory that the fixture fills with profiles, and
// follow a profile from its file to the configuration in brask-tolmo.yaml. They send commands as
// the page would, then compare the answers with the files in the home and with the journal of the
// core's starts and requests. Files that the start must find are written before DrivenProgram is
// constructed. Several tests hold the core's check with plan_core, act while it is pending, and
// then release it with an empty plan.
Value const valid = Mapping{{"status", "valid"}};

// The default home has one current profile with the nodes A and B, which names a merge layer m1
// and a script layer s1. The constructor writes no file for either layer, so a test that is about
// layers has to add them before it starts the program.
class RuntimeConfig : public testing::Test {
protected:
    RuntimeConfig() {
        home.write("profiles.yaml", R"(
current: Rk3tQ8mZp2Lw
items:
- {uid: Rk3tQ8mZp2Lw, type: remote, name: mine, file: R.yaml, option: {merge: m1, script: s1}}
- {uid: m1, type: merge, file: m1.yaml}
- {uid: s1, type: script, file: s1.js}
)");
        home.write("profiles/R.yaml", "proxies: [{name: A, type: direct}, {name: B, type: direct}]");
    }

    // "a" is the current one.
    void write_profiles_a_and_b() const {
        // This replaces the constructor's list, so neither profile has layers here. Profile a
        // reuses R.yaml with its nodes A and B, while b has a single node with a name of its own.
        // Finding "of b" in the core's file therefore shows which profile it was built from.
        home.write("profiles.yaml",
                   "{current: a, items: [{uid: a, type: local, file: R.yaml},"
                   " {uid: b, type: local, file: b.yaml}]}");
        home.write("profiles/b.yaml", "proxies: [{name: of b, type: direct}]");
    }

    // It also says which nodes the groups begin with.
    void expect_core_file_has(Value const& config) const {
        // A copy is needed because the next call changes its argument. The config must be a
        // mapping, as the result is dereferenced without a test.
        auto expected = *config.mapping();
        // The callback answers nullopt for whatever group it is asked about, as if no node had
        // been recorded. The comparison thus suits tests that have not chosen a node for a group.
        begin_with_chosen_nodes(expected, [](std::string_view) { return std::nullopt; });
        EXPECT_EQ(home.document("brask-tolmo.yaml"), expected);
    }

    // Each start of the core that checked a configuration.
    std::vector<std::string> checks() const {
        std::vector<std::string> all;
        // A start whose first argument is "-t" is a check, and other starts are left out. Each
        // argument list becomes one JSON string, so a test can compare a whole command line at
        // once, in the order of the journal.
        for (auto const& start : core_journal(home.path(), "start"))
            if (auto const& arguments = start["arguments"]; arguments.list()->begin()[0] == Value("-t"))
                all.push_back(write_json(arguments));
        return all;
    }

    // Programs are local to the test bodies, so they are gone before this member and its directory
    // are destroyed.
    ProgramHome home;
    Mapping const to_b{{"profiles", Mapping{{"current", "b"}}}};  // for patch_profiles_config
};

TEST_F(RuntimeConfig, IsTheNewProfilesWhenThePageSwitchesDuringTheStart) {
    write_profiles_a_and_b();
    DrivenProgram program(home.path());
    // The switch is sent before the shell reports "started". What the start still does after that
    // must not bring profile a back into the core's file.
    EXPECT_EQ(program.call("patch_profiles_config", to_b), valid);
    program.shell("started");
    EXPECT_THAT(home.read("brask-tolmo.yaml"), HasSubstr("\"of b\""));
}

TEST_F(RuntimeConfig, OfANewProfileIsNotUndoneByAnUpdateDuringTheSwitch) {
    write_profiles_a_and_b();
    DrivenProgram program(home.path());
    program.shell("started");
    // From here a check stays pending until the plan is replaced, which keeps the switch open
    // while another command arrives.
    home.plan_core("check: {hold: true}");
    // Counted before the switch begins, so that one more start can only come after this point.
    // Counting later could miss the held check, and the wait below would then fail.
    auto const starts = core_journal(home.path(), "start").size();
    // Unlike call, begin returns without the answer, which can't come while the check is held.
    auto const switched = program.begin({{"cmd", "patch_profiles_config"}, {"args", to_b}});
    ASSERT_TRUE(eventually([&] { return core_journal(home.path(), "start").size() > starts; }));
    // The update is turned away as busy instead of building from profile a, which would undo the
    // switch.
    EXPECT_EQ(program.call("enhance_profiles"), Value(Mapping{{"status", "busy"}}));
    // The check has to be released before the answer is awaited, since the switch depends on it.
    home.plan_core("{}");
    EXPECT_EQ(program.wait_for_answer(switched)["ok"], valid);
    EXPECT_THAT(home.read("brask-tolmo.yaml"), HasSubstr("\"of b\""));
    EXPECT_EQ(home.document("profiles.yaml")["current"], Value("b"));
}

TEST_F(RuntimeConfig, HasWhatTheProfileAndItsLayersSay) {
    // Both keys are ones that a layer may not set. The port stays 7897 below instead of becoming
    // 1, and the notice names "mixed-port, tun.stack".
    home.write("profiles/m1.yaml", "mixed-port: 1\ntun: {stack: system}");
    // The script logs its second argument and puts it into the result, so "mine" in the
    // configuration shows both that the script ran and that it was given the profile's name.
    home.write("profiles/s1.js",
               "function main(config, name) { console.log(name); return {...config, name} }");
    DrivenProgram program(home.path());
    // The event only says that keys were discarded, with an empty text. Their names are fetched
    // separately with take_discarded_keys_notice.
    EXPECT_EQ(program.wait_for_event("tolmo://notice-message"),
              Value(List::of("enhance::discarded_keys", "")));
    program.shell("started");
    EXPECT_EQ(program.call("take_discarded_keys_notice"), Value("mixed-port, tun.stack"));
    EXPECT_EQ(program.call("get_runtime_config")["name"], Value("mine"));
    EXPECT_EQ(program.call("get_runtime_config")["mixed-port"], Value(7897));
    EXPECT_THAT(program.call("get_runtime_yaml").text()->str(), HasSubstr("name: mine\n"));
    expect_core_file_has(program.call("get_runtime_config"));
    auto const logs = program.call("get_runtime_logs");
    // A log entry is a pair of level and text, and the text is itself JSON. The string mine is
    // therefore kept with its quotes, which appear escaped here.
    EXPECT_EQ(write_json(logs["s1"]), R"([["log","\"mine\""]])");
    // There are two warnings under the merge layer, as many as it has discarded keys.
    EXPECT_THAT(*logs["m1"].list(), SizeIs(2));
    for (auto const& entry : *logs["m1"].list()) EXPECT_EQ(entry.list()->begin()[0], Value("warn"));

    EXPECT_EQ(program.call("enhance_profiles"), valid);
    // The second build discards the same keys, yet there is nothing to take: the notice was taken
    // above and is not raised again for them.
    EXPECT_EQ(program.call("take_discarded_keys_notice"), Value());
}

TEST_F(RuntimeConfig, LacksABrokenLayerWhichThePageIsToldOnceItHasLoaded) {
    // A second ": " within a plain value is not valid YAML, so this layer can't be parsed.
    home.write("profiles/m1.yaml", "a: b: c");
    DrivenProgram program(home.path());
    EXPECT_EQ(program.wait_for_event("tolmo://notice-message").list()->begin()[0],
              Value("config_validate::yaml_syntax_error"));
}

TEST_F(RuntimeConfig, IsCheckedByTheCoreOnceForEachThatIsNew) {
    // The check reads this copy instead of brask-tolmo.yaml, so a refused configuration never
    // replaces the one in use. The copy is gone after a check that passes and stays after one that
    // fails.
    auto const copy = home / "brask-tolmo-check.yaml";
    DrivenProgram program(home.path());
    program.shell("started");
    auto const check =
        fmt::format(R"(["-t","-d","{}","-f","{}"])", (home / "geo-data/shared").string(), copy.string());
    EXPECT_THAT(checks(), ElementsAre(check));
    // Nothing has changed since the start, so the answer is valid without a second check.
    EXPECT_EQ(program.call("enhance_profiles"), valid);
    EXPECT_THAT(checks(), SizeIs(1));
    // New geo data calls for a check even though the configuration is the same, because the core
    // reads both. The command line is the same as before.
    home.write("core/geoip.dat", some_lists("x", '\n'));
    EXPECT_EQ(program.call("enhance_profiles"), valid);
    EXPECT_THAT(checks(), ElementsAre(check, check));
    EXPECT_FALSE(exists(copy));

    // Kept to show that the refused build below leaves the core's file as it was, byte for byte.
    auto const running = home.read("brask-tolmo.yaml");
    // This is sound YAML, but two nodes share the name A, which only the core's check objects to.
    home.write("profiles/R.yaml", "proxies: [{name: A, type: direct}, {name: A, type: direct}]");
    EXPECT_EQ(program.call("enhance_profiles")["kind"], Value("coreRejected"));
    EXPECT_EQ(program.wait_for_event("tolmo://notice-message").list()->begin()[0],
              Value("config_validate::error"));
    EXPECT_THAT(home.read("brask-tolmo-check.yaml"),
                HasSubstr("- {\"name\": \"A\", \"type\": \"direct\"}\n"));
    EXPECT_EQ(home.read("brask-tolmo.yaml"), running);
    EXPECT_THAT(*program.call("get_runtime_config")["proxies"].list(), SizeIs(2));

    // The unclosed bracket fails earlier, while the profile is read, so the kind is fileRead and
    // not coreRejected.
    home.write("profiles/R.yaml", "proxies: [");
    EXPECT_EQ(program.call("enhance_profiles")["kind"], Value("fileRead"));
}

TEST_F(RuntimeConfig, IsTheBaseAloneIfTheCoreRejectsTheProfileAtTheStart) {
    home.write("profiles/R.yaml", "proxies: [{name: A, type: direct}, {name: A, type: direct}]");
    DrivenProgram program(home.path());
    EXPECT_EQ(program.wait_for_event("tolmo://notice-message").list()->begin()[0],
              Value("config_validate::boot_error"));
    program.shell("started");
    // The base still has its own port, while the list of nodes is empty. The file and the command
    // agree on this.
    EXPECT_EQ(home.document("brask-tolmo.yaml")["mixed-port"], Value(7897));
    EXPECT_EQ(home.document("brask-tolmo.yaml")["proxies"], Value(List()));
    EXPECT_EQ(program.call("get_runtime_config")["proxies"], Value(List()));

    // Each call asks the program again, so the same lambda shows the problem before and after the
    // profile is mended.
    auto problem = [&] { return program.call("get_runtime_state")["profileProblem"]; };
    EXPECT_THAT(problem()["reason"].text()->str(), HasSubstr("duplicate name"));
    // Saving a profile with a single A is enough to clear the problem; no separate command to
    // rebuild is sent.
    program.call("save_profile_file",
                 {{"index", "Rk3tQ8mZp2Lw"}, {"fileData", "proxies: [{name: A, type: direct}]"}});
    EXPECT_EQ(problem(), Value());
}

TEST_F(RuntimeConfig, WithoutTheProfileIsExplainedToAPageThatComesLater) {
    home.write("tolmo.yaml", "enable_silent_start: true");
    home.write("profiles/R.yaml", "proxies: [{name: A, type: direct}, {name: A, type: direct}]");
    DrivenProgram program(home.path());
    program.shell("started");
    // The notice is awaited only after this click, so the problem found during the start has to be
    // kept until a page is there to show it.
    program.shell("tray-click");
    EXPECT_EQ(program.wait_for_event("tolmo://notice-message").list()->begin()[0],
              Value("config_validate::boot_error"));
}

TEST_F(RuntimeConfig, ComesLaterIfTheStartWouldHaveToWaitForItsCheck) {
    home.plan_core("check: {hold: true}");
    DrivenProgram program(home.path());
    // The check must have begun before time is moved on, or the two minutes might not count
    // against it.
    ASSERT_TRUE(eventually([&] { return !core_journal(home.path(), "start").empty(); }));
    program.pass(std::chrono::minutes(2));
    auto const notice = program.wait_for_event("tolmo://notice-message");
    EXPECT_EQ((*notice.list())[0], Value("config_validate::boot_error"));
    EXPECT_THAT((*notice.list())[1].text()->str(), HasSubstr("still checking"));
    EXPECT_EQ(program.call("get_runtime_state")["profileProblem"]["kind"], Value("beingChecked"));
    home.plan_core("{}");
    // No command is sent after the release: the late check alone brings in the profile with its
    // two nodes, A and B.
    EXPECT_TRUE(
        eventually([&] { return program.call("get_runtime_config")["proxies"].list()->size() == 2; }));
}

TEST_F(RuntimeConfig, ComesLaterWithoutTheDnsSettingsIfTheCoreRefusesThose) {
    home.write("tolmo.yaml", "enable_dns_settings: true");
    // The filter refers to a rule set that is defined nowhere, so the core refuses the
    // configuration because of the DNS settings and not because of the profile.
    home.write("dns_config.yaml", "dns: {enhanced-mode: fake-ip, fake-ip-filter: ['rule-set:gone']}");
    home.plan_core("check: {hold: true}");
    DrivenProgram program(home.path());
    ASSERT_TRUE(eventually([&] { return !core_journal(home.path(), "start").empty(); }));
    program.pass(std::chrono::minutes(2));
    program.shell("started");
    EXPECT_EQ(program.call("get_runtime_state")["profileProblem"]["kind"], Value("beingChecked"));
    home.plan_core("{}");
    // Once the check is released, the profile is used without those settings. Its problem goes
    // away and both nodes are there, while the refusal is told as a document notice that names the
    // rule set.
    EXPECT_TRUE(eventually([&] { return program.call("get_runtime_state")["profileProblem"] == Value(); }));
    EXPECT_EQ(program.call("get_runtime_config")["proxies"].list()->size(), 2);
    EXPECT_THAT(write_json(program.call("take_document_notices")), HasSubstr("not found rule-set: gone"));
}

TEST_F(RuntimeConfig, OfASwitchHoldsUpOtherChangesOnlyForSoLong) {
    write_profiles_a_and_b();
    DrivenProgram program(home.path());
    program.shell("started");
    home.plan_core("check: {hold: true}");
    // The copy exists while a check is under way, so it serves as the sign that the switch has
    // reached the core.
    auto const is_checked = [&] { return exists(home / "brask-tolmo-check.yaml"); };
    auto const first = program.begin(Mapping{{"cmd", "patch_profiles_config"}, {"args", to_b}});
    ASSERT_TRUE(eventually(is_checked));
    program.pass(std::chrono::minutes(2));
    EXPECT_EQ(program.wait_for_answer(first)["ok"]["kind"], "timeout");
    // After the timeout another change gets through, although the check is still held.
    program.call("patch_tolmo_config", {{"payload", Mapping{{"enable_system_proxy", true}}}});
    EXPECT_EQ(program.call("patch_profiles_config", to_b)["kind"], "timeout");  // without another wait
    home.plan_core("{}");
    // The switch is sent again on each try, because it may go on answering timeout until the old
    // check has ended.
    EXPECT_TRUE(eventually([&] { return program.call("patch_profiles_config", to_b) == valid; }));
}

TEST_F(RuntimeConfig, RemembersANodeThatThePageRecords) {
    DrivenProgram program(home.path());
    program.shell("started");
    program.call("record_selected_node", {{"groupName", "GLOBAL"}, {"node", "B"}});
    // The choice is stored with the current profile, the first item, as a pair of group name and
    // node.
    EXPECT_EQ(write_json(home.document("profiles.yaml")["items"].list()->begin()[0]["selected"]),
              R"([{"name":"GLOBAL","now":"B"}])");
}

TEST_F(RuntimeConfig, KeepsAChainOfProxiesInEveryBuildUntilItIsEnded) {
    write_profiles_a_and_b();
    home.plan_core("connections: 1");  // which still reaches its node directly
    DrivenProgram program(home.path());
    program.shell("started");
    auto const set_chain = [&](Value chain) {
        return program.call("update_proxy_chain_config_in_runtime", {{"proxyChainConfig", chain}});
    };
    auto const chain_to_b = [&] {
        return program.call("get_runtime_proxy_chain_config", {{"proxyChainExitNode", "B"}});
    };
    // The nodes are listed from entry to exit. B is reached through A, which its dialer-proxy
    // says, while A itself has none.
    Value const chain = "proxies:\n- name: A\n  type: direct\n- name: B\n  type: direct\n  dialer-proxy: A\n";
    Value const none = "proxies: []\n";
    EXPECT_EQ(set_chain(List::of("A", "B")), valid);
    // Setting the chain must close the planned connection, which would otherwise go on past the
    // chain. The DELETE may reach the journal after the answer, hence the wait.
    EXPECT_TRUE(eventually([&] {
        return std::ranges::any_of(core_journal(home.path(), "request"),
                                   [](Value const& request) { return request["method"] == "DELETE"; });
    }));
    EXPECT_EQ(chain_to_b(), chain);
    expect_core_file_has(program.call("get_runtime_config"));
    EXPECT_EQ(program.call("get_proxy_chain"), Value(List::of("A", "B")));
    // The refused node is called timeout on purpose: the word in the message must not be taken for
    // a fault of that kind.
    auto const refused = program.call_in_vain("update_proxy_chain_config_in_runtime",
                                              {{"proxyChainConfig", List::of("A", "timeout")}});
    EXPECT_THAT(refused["detail"].text()->str(), testing::HasSubstr("timeout can't be part of a chain"));
    EXPECT_EQ(refused["fault"], Value());  // the node's name says nothing of it

    // Each of the next steps, a changed setting, a rebuild and a core started anew after a crash,
    // has to keep the chain.
    program.call("patch_brask_config", {{"payload", Mapping{{"allow-lan", true}}}});
    program.call("enhance_profiles");
    kill(running_cores().front().pid, SIGKILL);
    // The program has to notice the loss first, so that restart_core begins from the state without
    // a core.
    ASSERT_TRUE(eventually([&] { return program.call("get_runtime_state")["mode"] == "NotRunning"; }));
    program.call("restart_core");
    EXPECT_EQ(chain_to_b(), chain);

    // Another profile lacks its nodes, and that is told until they are back.
    auto const missing = [&] { return program.call("get_runtime_state")["missingChainNode"]; };
    EXPECT_EQ(missing(), Value());
    EXPECT_EQ(program.call("patch_profiles_config", to_b), valid);
    // Profile b has neither A nor B, and the first missing node of the chain is the one named. The
    // chain itself is kept, so switching back restores it without setting it again.
    EXPECT_EQ(missing(), Value("A"));
    EXPECT_EQ(program.call("patch_profiles_config", {{"profiles", Mapping{{"current", "a"}}}}), valid);
    EXPECT_EQ(missing(), Value());
    EXPECT_EQ(chain_to_b(), chain);

    // An empty value ends the chain. Afterwards the program answers with empty lists and not with
    // null.
    EXPECT_EQ(set_chain({}), valid);
    EXPECT_EQ(chain_to_b(), none);
    EXPECT_EQ(program.call("get_proxy_chain"), Value(List()));
}

TEST_F(RuntimeConfig, IsLoadedByTheRunningCoreOrByANewOne) {
    DrivenProgram program(home.path());
    program.shell("started");
    auto reloads = [&] {
        auto requests = core_journal(home.path(), "request");
        return std::ranges::count(requests, Value("/configs?force=true"),
                                  [](auto const& request) { return request["target"]; });
    };
    // The journal records checks as starts too, so they are subtracted to leave the cores that
    // were started to run.
    auto starts = [&] { return core_journal(home.path(), "start").size() - checks().size(); };
    // Writes a profile with just this node, rebuilds, and asks the core for the node by name. The
    // name comes back only if the core in use has loaded the new configuration.
    auto nodes = [&](std::string_view node) {
        home.write("profiles/R.yaml", fmt::format("proxies: [{{name: {}, type: direct}}]", node));
        EXPECT_EQ(program.call("enhance_profiles"), valid);
        return write_json(program.call("plugin:mihomo|get_proxy_by_name", {{"proxyName", node}})["name"]);
    };
    EXPECT_EQ(nodes("C"), R"("C")");
    EXPECT_EQ(reloads(), 1);
    EXPECT_EQ(starts(), 1);
    // The core now answers the reload with 400. The request still counts, so reloads go from 1 to
    // 2, and a new core takes over the configuration, so starts go from 1 to 2 as well.
    home.plan_core("answers: [{request: PUT /configs, status: 400, message: no}]");
    EXPECT_EQ(nodes("D"), R"("D")");
    EXPECT_EQ(reloads(), 2);
    EXPECT_EQ(starts(), 2);
}

}  // namespace
}  // namespace tolmo
