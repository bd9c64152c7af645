// The core's starts, stops and ports while it is the program's own child, and what the page learns of them.
#include <gmock/gmock.h>

#include <csignal>
#include <future>
#include <random>
#include <set>

#include <fcntl.h>
#include <sys/mount.h>

#include "base/replace_all.h"
#include "data/json.h"
#include "http/client.h"
#include "http/listener.h"
#include "platform/network.h"
#include "platform/processes.h"
#include "tests/agreement.h"
#include "tests/installed_copy.h"
#include "tests/program_home.h"
#include "tests/running_core.h"
#include "tests/support/core_processes.h"
#include "tests/support/eventually.h"
#include "tests/support/geo_data.h"
#include "tests/support/own_machine.h"
#include "tests/support/test_desktop.h"
#include "tests/support/web_servers.h"

namespace tolmo {
namespace {

using namespace std::chrono_literals;
using namespace std::string_view_literals;
using testing::AllOf;
using testing::EndsWith;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// Each test prepares the files of a home folder and a plan for the core, starts the program on
// them and then compares what the page, the core's journal, the files and the desktop say. The
// files outlive the program, so a second start in a test is a later run on what the first one has
// left.
class CoreLife : public testing::Test {
protected:
    // Both profiles have a group "Main", but L1 remembers the second of its nodes, which a core
    // would not use by itself, and L2 one that doesn't exist. So "HK 02" in use proves that the
    // program has put a choice back, and "JP 01" is what L2 falls back on.
    CoreLife() {
        home.write("profiles.yaml", R"(
current: L1
items:
  - {uid: L1, type: local, name: One, file: L1.yaml, selected: [{name: Main, now: HK 02}]}
  - {uid: L2, type: local, name: Two, file: L2.yaml, selected: [{name: Main, now: Gone}]}
)");
        write_profile("L1", "HK 01", "HK 02");
        write_profile("L2", "JP 01", "JP 02");
    }

    void TearDown() override {
        // The comparison needs a program that still runs. A test that ends it first therefore goes
        // without, which is what those with a "geox-url" of their own do on purpose.
        if (program && program->pid() && !ends_with_a_fault) expect_agreement(*program);
    }

    // The order matters: without a choice the group uses its first node. The braces are doubled
    // because the text goes through fmt, and {0} and {1} are used twice, in the list of nodes and
    // in the group.
    void write_profile(std::string_view uid, std::string_view first, std::string_view second) {
        home.write(fmt::format("profiles/{}.yaml", uid), fmt::format(R"(
proxies: [{{name: {0}, type: socks5, server: a, port: 1}}, {{name: {1}, type: socks5, server: a, port: 1}}]
proxy-groups: [{{name: Main, type: select, proxies: [{0}, {1}]}}]
rules: ["MATCH,Main"]
)",
                                                                     first, second));
    }

    // This returns while the core may still be starting, for tests that step in meanwhile. A
    // program from before is destroyed by emplace() ahead of the construction of the next one, so
    // two of them never share the home folder.
    void launch(DriverOptions options = {}) {
        options.environment["BRASK_TOLMO_GIO"] = desktop.breakable_gio_tool();
        program.emplace(home.path(), options);
    }
    // Waits until the program reports that its start is over, whether or not a core runs then.
    void start(DriverOptions options = {}) {
        launch(std::move(options));
        program->shell("started");
    }
    // In a user namespace the same files belong to a user without privileges.
    void start_as_ordinary_user() {
        start({.command = {"/usr/bin/unshare", "--map-user=1000", "--map-group=1000",
                           sibling_program("brask-tolmo-driver").take()}});
    }

    // Asks the program each time, so two calls in one comparison can see two different states.
    Value state() { return program->call("get_runtime_state"); }
    bool becomes(std::string_view mode) {
        return eventually([&] { return state()["mode"] == Value(mode); });
    }
    // These are the events that have come in so far and that no one has discarded, in their order.
    // The caller has to wait if the one it looks for may still be on its way.
    std::vector<Value> run_state_events() {
        std::vector<Value> payloads;
        for (auto const& line : program->other_lines())
            if (line["event"] == Value("tolmo://run-state-changed")) payloads.push_back(line["payload"]);
        return payloads;
    }
    // The state is read once and the events are then given time to catch up with it. A page that
    // follows only the events must end up with the same picture as one that asks.
    void expect_last_event_is_the_state() {
        auto const present = state();
        EXPECT_TRUE(eventually([&] {
            auto const events = run_state_events();
            return !events.empty() && events.back() == present;
        }));
    }
    // Skips other notices; returns the message.
    Value wait_for_notice(std::string_view status) {
        // The payload of a notice is a list of its status and its message, such as
        // "mixed_port::fallback" and "7897,7900".
        for (;;)
            if (auto const notice = program->wait_for_event("tolmo://notice-message");
                (*notice.list())[0] == Value(status))
                return (*notice.list())[1];
    }

    // Turning TUN mode on succeeds at first, and the program takes it back by itself afterwards.
    // So both files are read only after the notice: the user's setting and the configuration that
    // is written for the core.
    void expect_tun_is_turned_off_again() {
        program->call("patch_tolmo_config", {{"payload", Mapping{{"enable_tun_mode", true}}}});
        wait_for_notice("tun_mode::auto_disabled");
        EXPECT_EQ(home.document("tolmo.yaml")["enable_tun_mode"], Value(false));
        EXPECT_EQ(home.document("brask-tolmo.yaml")["tun"]["enable"], Value(false));
    }

    // It throws because it has no pid to return otherwise. Each use is thus also a check that
    // neither two cores nor none are running at that moment.
    static pid_t only_core() {
        auto const cores = running_cores();
        if (cores.size() != 1) throw std::runtime_error(fmt::format("{} cores run", cores.size()));
        return cores.front().pid;
    }
    // Between the end of the old core and the start of the next there may be none, so the number
    // is compared along with the pid.
    static bool is_replaced(pid_t core) {
        return eventually([&] {
            auto const cores = running_cores();
            return cores.size() == 1 && cores.front().pid != core;
        });
    }
    // Checks and cores alike.
    bool has_started(std::size_t count) const {
        // The journal counts from the first run of the test and includes each check of a
        // configuration. An ordinary first start makes two entries, a check and a core, so a test
        // that waits for the next check after it asks for three.
        return eventually([&] { return core_journal(home.path(), "start").size() >= count; });
    }
    // A reload is a PUT to /configs. Only the beginning of the target is compared, because a query
    // can follow it.
    auto reloads() const {
        return std::ranges::count_if(core_journal(home.path(), "request"), [](Value const& request) {
            return request["method"] == Value("PUT") &&
                   request["target"].text()->view().starts_with("/configs");
        });
    }
    // This is the core's own answer and not what the profile remembers, so it shows what traffic
    // really uses.
    Value chosen_node(std::string_view group = "Main") {
        return program->call("plugin:mihomo|get_group_by_name", {{"groupName", group}})["now"];
    }
    // The core is asked which port it serves; nothing connects to it. It may get there only after
    // a reload, hence the waiting.
    bool listens_on(int port) {
        return eventually(
            [&] { return program->call("plugin:mihomo|get_base_config")["mixedPort"] == Value(port); });
    }
    // Only the mixed port is on. The others are still given their numbers, and 7898 and 7899
    // explain why a replacement for a taken 7897 is 7900 in the tests below.
    static Mapping ports(int mixed) {
        auto off = [](int port) { return Mapping{{"enabled", false}, {"port", port}}; };
        return {{"settings", Mapping{{"mixedPort", mixed},
                                     {"socks", off(7898)},
                                     {"http", off(7899)},
                                     {"redir", off(7895)},
                                     {"tproxy", off(7896)}}}};
    }
    // The user's two files of settings and the one made for the core as one text, so that a single
    // comparison shows whether a refused change has left anything behind.
    std::string documents() const {
        return home.read("config.yaml") + home.read("tolmo.yaml") + home.read("brask-tolmo.yaml");
    }

    // The order of these members counts: the desktop is built from the home folder's path, and the
    // program is destroyed before both, so that it never runs without them.
    ProgramHome home;
    TestDesktop desktop{home.path()};
    std::optional<DrivenProgram> program;
    bool ends_with_a_fault = false;  // in which the desktop, the core and the program needn't agree
};

TEST_F(CoreLife, LaunchChecksOnceAndStartsOneSidecar) {
    start();
    // The first entry is the run with "-t", which only checks the configuration, and the second is
    // the core itself. A third would mean that the program had checked twice or started a core in
    // vain.
    auto const starts = core_journal(home.path(), "start");
    ASSERT_EQ(starts.size(), 2);
    EXPECT_EQ((*starts[0]["arguments"].list())[0], Value("-t"));
    auto const file = home / "brask-tolmo.yaml";
    EXPECT_EQ(starts[1]["arguments"],
              Value(List::of("-d", (home / "core").string(), "-f", file.string(), "-ext-ctl-unix",
                             (home.path() / "run/brask-tolmo/core.sock").string())));
    EXPECT_THAT(read_bytes(fmt::format("/proc/{}/environ", only_core())).take(), Not(HasSubstr("HOME=")))
        << "a node's server can ask for it";
    EXPECT_EQ(state()["mode"], Value("Sidecar"));
    EXPECT_EQ(state()["service"], Value("notInstalled"));
    // The group's first node is "HK 01", so this one is in use only because the program has chosen
    // it after the start.
    EXPECT_EQ(chosen_node(), Value("HK 02"));
    EXPECT_TRUE(core_execution_is_locked());

    // Only a core that is asked to end takes its routes down.
    auto const first = only_core();
    program->call("restart_core");
    EXPECT_NE(only_core(), first);
    EXPECT_EQ(core_journal(home.path(), "end").back()["pid"], Value(first));
    expect_last_event_is_the_state();

    auto const second = only_core();
    EXPECT_EQ(program->end(), 0);
    EXPECT_EQ(core_journal(home.path(), "end").back()["pid"], Value(second));
}

// A core can be launched before anything else is read if nothing that matters has changed since
// the last run. The test goes through what may have changed in between: nothing, a setting, the
// written configuration, a profile, and a port that someone else has taken.
TEST_F(CoreLife, ALaterStartLaunchesTheCoreAtOnceUnlessSomethingHasChanged) {
    // What a run has changed is remembered soon after.
    auto const end_once_remembered = [&] {
        // The file is removed first, because one from before would end the waiting at once. The
        // empty patch makes the program write it anew.
        std::filesystem::remove(home / ".early-core");
        program->call("patch_tolmo_config", {{"payload", Mapping()}});
        EXPECT_TRUE(eventually([&] { return exists(home / ".early-core"); }));
        program->end();
        // The next run must begin with an empty log, or else the line of an earlier launch would
        // count for it.
        std::filesystem::remove_all(home / "logs");
    };
    auto const launches_at_once = [&] {
        end_once_remembered();
        start();
        return eventually(
            [&] { return home.read("logs/latest.log").contains("the core was launched at once"); });
    };
    start();
    program->end();  // the first one completes "config.yaml"
    start();
    ASSERT_TRUE(launches_at_once());
    EXPECT_EQ(chosen_node(), Value("HK 02"));
    program->call("patch_brask_config", {{"payload", Mapping{{"allow-lan", true}, {"mixed-port", 7891}}}});
    // A change that the program has made itself is part of what it remembers, so it doesn't cost
    // the next start its advantage.
    ASSERT_TRUE(launches_at_once());
    EXPECT_TRUE(listens_on(7891));

    // Changed where nobody looks, so the core begins with another port.
    program->end();
    auto const file = home / "brask-tolmo.yaml";
    auto const written = last_write_time(file);
    auto text = home.read("brask-tolmo.yaml");
    // The new text has the same sixteen characters in length as the old one, and the next line
    // puts the old time back. So neither the size nor the time of the file tells of the change.
    home.write("brask-tolmo.yaml", text.replace(text.find("mixed-port: 7891"), 16, "mixed-port: 7897"));
    last_write_time(file, written);
    start();
    // The core has been launched with 7897 from the altered file. The program must notice that
    // this isn't what its settings give, and bring both the core and the file back to 7891.
    EXPECT_TRUE(listens_on(7891));
    EXPECT_EQ(home.document("brask-tolmo.yaml")["mixed-port"], Value(7891));

    end_once_remembered();
    auto const before = core_journal(home.path(), "start").size();
    // A profile that was edited between two runs must not be ignored for the sake of speed. A core
    // launched too early would add a third entry to the two that are expected.
    write_profile("L1", "HK 01", "HK 03");
    start();
    EXPECT_TRUE(becomes("Sidecar"));
    EXPECT_EQ(core_journal(home.path(), "start").size() - before, 2u) << "a check and a core";
    EXPECT_THAT(home.read("brask-tolmo.yaml"), HasSubstr("HK 03"));

    // Edited while the core runs with the earlier text.
    ASSERT_TRUE(eventually([&] { return exists(home / ".early-core"); }));
    write_profile("L1", "HK 01", "HK 04");
    // The empty patch makes the program look again. The profile on the disk is no longer the one
    // that the core runs with, so the permission to launch at once has to go.
    program->call("patch_tolmo_config", {{"payload", Mapping()}});
    EXPECT_TRUE(eventually([&] { return !exists(home / ".early-core"); }));
    program->end();
    start();

    end_once_remembered();
    auto const taken = http::Listener::tcp("127.0.0.1", 7891).take();
    // The remembered configuration names a port that is no longer free, so the start has to move
    // on from 7891 to 7892.
    start();
    EXPECT_TRUE(listens_on(7892));
}

TEST_F(CoreLife, AKilledCoreTakesTheProxyAlongAndARestartBringsBothBack) {
    // The proxy is on from the beginning, so the test can see the desktop follow the core down and
    // up again.
    home.write("tolmo.yaml", "enable_system_proxy: true");
    home.plan_core("grandchild: 60000");  // it has the core's name, and must not count as a second core
    start();
    ASSERT_EQ(desktop.get("mode"), "'manual'");

    // The pid is taken from the journal's last start, so the choice of the process doesn't depend
    // on how the grandchild is counted.
    kill(*core_journal(home.path(), "start").back()["pid"].integer<pid_t>(), SIGKILL);
    ASSERT_TRUE(becomes("NotRunning"));
    EXPECT_THAT(running_cores(), IsEmpty());
    // A desktop that still pointed at the port of a dead core would have no connection at all.
    EXPECT_EQ(desktop.get("mode"), "'none'");
    EXPECT_EQ(program->call("get_brask_logs"), Value(List()));
    // The reason joins the last thing that the core has said with the way it ended; 9 is the
    // number of SIGKILL.
    EXPECT_THAT(
        write_json(program->call("get_core_startup_error")),
        testing::AllOf(HasSubstr("proxy listening at"), HasSubstr("Process terminated by signal: 9")));
    expect_last_event_is_the_state();

    program->call("restart_core");
    EXPECT_EQ(state()["mode"], Value("Sidecar"));
    EXPECT_EQ(desktop.get("mode"), "'manual'");
    EXPECT_EQ(chosen_node(), Value("HK 02"));
    EXPECT_TRUE(eventually([&] { return program->call("get_brask_logs") != Value(List()); }));
}

// With thousands of them the core works on that list for a good while.
TEST_F(CoreLife, PutsChosenNodesBackWithoutAskingForAllNodes) {
    home.write("tolmo.yaml", "{tray_proxy_groups_display_mode: disable}");
    start();
    EXPECT_EQ(chosen_node(), Value("HK 02"));
    // Switching away and back loads L1 a second time, so its node must be chosen again by a reload
    // and not just by a start.
    for (auto const* uid : {"L2", "L1"})
        EXPECT_EQ(program->call("patch_profiles_config", {{"profiles", Mapping{{"current", uid}}}})["status"],
                  Value("valid"));
    EXPECT_TRUE(eventually([&] { return chosen_node() == Value("HK 02"); }));
    program->call("restart_core");
    EXPECT_EQ(chosen_node(), Value("HK 02"));
    // The whole target is compared. Asking for one group or node by its name is allowed, and only
    // the list of all nodes is not.
    for (auto const& request : core_journal(home.path(), "request"))
        EXPECT_NE(request["target"], Value("/proxies"));
}

TEST_F(CoreLife, AStartDoesNotWaitForTheNodesOfAKilledCore) {
    start();
    // The pid is kept as a value because the journal is compared with it below.
    auto const former = Value(only_core());
    home.plan_core("answers: [{request: GET /group, silent: true}]");
    // The restart is only begun, as its answer can't come while the new core is silent about its
    // groups.
    auto const restart = program->begin({{"cmd", "restart_core"}});
    // Under load, several questions can still go to the former one.
    ASSERT_TRUE(eventually([&] {
        // Both cores write into the same journal. Only a question that has reached the new one
        // shows that the start is now waiting for its groups.
        return std::ranges::any_of(core_journal(home.path(), "request"), [&](Value const& request) {
            return request["target"] == Value("/group") && request["pid"] != former;
        });
    }));
    // With the core dead, the question can't be answered any more. The start must notice this and
    // not go on asking until its time is up.
    kill(only_core(), SIGKILL);
    program->wait_for_answer(restart);
    EXPECT_THAT(home.read("logs/latest.log"), Not(HasSubstr("still trying")));
}

TEST_F(CoreLife, AFrozenCoreIsKilledByARestart) {
    start();
    auto const frozen = only_core();
    freeze(frozen);
    // A stopped process doesn't react to a request to end, so the restart has to fall back on a
    // signal that needs no cooperation.
    program->call("restart_core");
    EXPECT_NE(only_core(), frozen);
}

// A reload alone may take longer than this test waits for an answer.
TEST_F(CoreLife, OneThatAnswersNothingDuringAReloadIsReplaced) {
    start();
    auto const frozen = only_core();
    freeze(frozen);
    // The setting itself would need no more than a reload. As the frozen core doesn't answer that
    // either, the change must end with a new one.
    program->call("patch_brask_config", {{"payload", Mapping{{"unified-delay", false}}}});
    EXPECT_NE(only_core(), frozen);
}

TEST_F(CoreLife, OneThatHangsIsReplacedByAnUpdateThatChangesNothing) {
    start();
    auto const frozen = only_core();
    freeze(frozen);
    // Nothing in the profile has changed, so there is nothing that the core would have to be told.
    // That it hangs must be found out all the same.
    program->call("enhance_profiles");
    EXPECT_NE(only_core(), frozen);
}

TEST_F(CoreLife, OneThatIsLostInItsGroupsIsReplacedAtASwitch) {
    start();
    home.plan_core("answers: [{request: GET /group, silent: true}]");
    Mapping const other{{"profiles", Mapping{{"current", "L2"}}}};
    program->begin({{"cmd", "patch_profiles_config"}, {"args", other}});
    EXPECT_TRUE(eventually([&] { return has_started(2); }));
}

// A reload would wait until it has given up.
TEST_F(CoreLife, OneThatStillLoadsItsListsIsReplacedAtASwitch) {
    WebServer silent({.body = "a.example"});
    // The server accepts the request and keeps its answer back, so the core goes on loading its
    // rule provider for as long as the test wants.
    silent.hold(true);
    // The provider is put in front of the profile as it was. Its group and nodes stay, so the rest
    // of the fixture still fits.
    home.write("profiles/L1.yaml",
               fmt::format("rule-providers: {{list: {{type: http, behavior: domain, url: '{}'}}}}\n{}",
                           silent.url(), home.read("profiles/L1.yaml")));
    start();
    auto const loading = only_core();
    // Without this wait the switch could come before the core has begun to load, and the test
    // would not meet the case that it is for.
    ASSERT_TRUE(eventually([&] { return state()["loadingProviders"] == Value(true); }));
    program->call("patch_profiles_config", {{"profiles", Mapping{{"current", "L2"}}}});
    EXPECT_NE(only_core(), loading);
    EXPECT_EQ(state()["loadingProviders"], Value(false));
}

TEST_F(CoreLife, RunsWithoutGroupsOverWhichItHangs) {
    home.plan_core("answers: [{request: GET /group, silent: true}]");
    start();
    // The start doesn't fail: it goes on with a configuration without the groups and tells the
    // user so.
    EXPECT_EQ(wait_for_notice("config_validate::boot_error"), Value("the core hangs over the groups"));
    home.plan_core("{}");
    // The plan is harmless by now, but the program remembers what this profile did to the core and
    // refuses it without another try.
    program->call("enhance_profiles");
    EXPECT_EQ(state()["profileProblem"]["kind"], Value("refused")) << "it would hang again";
}

TEST_F(CoreLife, EndsWithAKilledProgram) {
    start();
    // The program gets no chance to end its core in order, so the core must go along with it by
    // other means. The second start shows that nothing is left in the way.
    program->kill();
    EXPECT_TRUE(eventually([] { return running_cores().empty(); }));
    start();
    EXPECT_EQ(state()["mode"], Value("Sidecar"));
}

TEST_F(CoreLife, NoCoreStartsBesideAForeignOne) {
    home.write("foreign.yaml", "{}");
    // This core runs on a folder and a file that aren't those of the program. It belongs to
    // someone else, so the program neither ends it nor puts a second one beside it.
    auto foreign = Child::start({.path = sibling_program("tolmo-mihomo").take(),
                                 .arguments = {"-d", home.path(), "-f", home / "foreign.yaml"}})
                       .take();
    start();
    EXPECT_EQ(only_core(), foreign->pid());
    EXPECT_THAT(write_json(program->call("get_core_startup_error")),
                HasSubstr("a core process is already running"));

    EXPECT_EQ(program->call_in_vain("restart_core")["code"], Value("CORE_RESTART_FAILED"));
    // The foreign core ends here. The next restart must succeed, and the reason from before must
    // be gone.
    foreign.reset();
    program->call("restart_core");
    EXPECT_EQ(program->call("get_core_startup_error"), Value());
}

// A core that a panel has had restart itself isn't killed with its parent any more.
TEST_F(CoreLife, ACoreThatAKilledRunHasLeftIsEndedAndItsPortUsedAgain) {
    home.write("brask-tolmo.yaml", "mixed-port: 7897");
    auto const file = home / "brask-tolmo.yaml";
    // Here the folder and the file are just those that the program gives its own core. That is how
    // a leftover differs from the foreign core in the test before, and why it may be ended.
    auto const leftover = Child::start({.path = sibling_program("tolmo-mihomo").take(),
                                        .arguments = {"-d", home / "core", "-f", file}})
                              .take();
    start();
    EXPECT_EQ(state()["mode"], Value("Sidecar"));
    EXPECT_NE(only_core(), leftover->pid());
    // The leftover had 7897. It must have released the port before the program looks for a free
    // one, or else the new core would have to move.
    EXPECT_EQ(program->call("plugin:mihomo|get_base_config")["mixedPort"], Value(7897));
}

// It reads the whole configuration before it opens its socket.
TEST_F(CoreLife, ALateCoreIsWaitedFor) {
    home.plan_core("start-after: 5000");
    start();
    // The core is there but not reachable for a while. The start has to wait for it and not take
    // this for a failure.
    EXPECT_EQ(state()["mode"], Value("Sidecar"));
}

TEST_F(CoreLife, ACoreThatWasTooLateIsStartedOnceMore) {
    home.plan_core("start-after: 600000");
    // This launches and doesn't wait, as the start can't be over while the core is this late.
    launch();
    ASSERT_TRUE(eventually([] { return !running_cores().empty(); }));
    // The plan is emptied before the time passes, so that the core which is started in place of
    // the late one is on time.
    home.plan_core("");
    // This moves the program's own clock, so the half minute that it grants a core costs the test
    // no real time.
    program->pass(31s);
    EXPECT_TRUE(becomes("Sidecar"));
}

TEST_F(CoreLife, AQuitDoesNotWaitForALateCore) {
    home.plan_core("start-after: 600000");
    // Both ways to quit are tried: the user's own, and the signal that a session sends at its end.
    // Each begins only once a core process exists, so that the quit meets a start that is still
    // waiting.
    for (bool const is_session_end : {false, true}) {
        launch();
        ASSERT_TRUE(eventually([] { return !running_cores().empty(); }));
        auto const asked = Clock::now();
        if (is_session_end) kill(program->pid(), SIGTERM);
        EXPECT_EQ(is_session_end ? program->wait_for_end() : program->end(), 0);
        // The core would be ready long after this limit, so a quit that waited for it fails here.
        EXPECT_LT(Clock::now() - asked, 20s * slowness);
        EXPECT_TRUE(eventually([] { return running_cores().empty(); }));
    }
}

TEST_F(CoreLife, ASilentCoreIsGivenUp) {
    // The process lives and takes requests, but never says that it is ready. So the program has to
    // give up by time and not by the end of the process.
    home.plan_core("answers: [{request: GET /version, silent: true}]");
    start();
    EXPECT_EQ(wait_for_notice("core_start::error"), Value(""));
    // The notice carries no text of its own. The page gets the reason from this call, with a kind
    // that it can tell apart from other failures.
    EXPECT_EQ(program->call("get_core_startup_error"),
              Value(Mapping{{"kind", "startFailed"},
                            {"detail", "Mihomo API did not become ready: Mihomo readiness probe timed out"},
                            {"fault", Mapping{{"kind", "coreSilent"}}}}));
    EXPECT_EQ(state()["mode"], Value("NotRunning"));
    // A core that was given up must also be ended, or else it would keep its ports and stand in
    // the way of the next one.
    EXPECT_THAT(running_cores(), IsEmpty());
}

TEST_F(CoreLife, OneThatEndsAtItsDamagedCacheIsStartedWithoutIt) {
    // The text is no valid cache, so the first core ends at it. A start that only reported this
    // would never reach the mode below.
    home.write("core/cache.db", "half a page");
    start();
    EXPECT_EQ(state()["mode"], Value("Sidecar"));
}

TEST_F(CoreLife, SaysWhyTheCoreHasEnded) {
    // The check is planned to accept whatever it gets. So the rule with an unknown group is found
    // only by the core itself, after it has been launched.
    home.plan_core("check: {exit: 0}");
    home.write("profiles/L1.yaml", "rules: ['MATCH,no such group']");
    start();
    EXPECT_THAT(write_json(program->call("get_core_startup_error")),
                HasSubstr("Mihomo API did not become ready: the core has ended: "));
    EXPECT_THAT(write_json(program->call("get_core_startup_error")), HasSubstr("no such group"));
}

TEST_F(CoreLife, SaysWhyARestartHasLeftNoCore) {
    start();
    home.plan_core("{exit-after: 1, says: no space left}");
    // It may answer before it ends. Then the restart succeeds, and the end is explained once its output has been read.
    program->ask({{"cmd", "restart_core"}});
    EXPECT_TRUE(eventually(
        [&] { return write_json(program->call("get_core_startup_error")).contains("no space left"); }));
}

TEST_F(CoreLife, ACoreThatDoesNotAnswerIsStartedOnce) {
    start();
    home.plan_core("answers: [{silent: true}]");
    auto const before = core_journal(home.path(), "start").size();
    auto const restart = program->begin({{"cmd", "restart_core"}});
    ASSERT_TRUE(has_started(before + 1));
    // The time is passed in small steps and not at once, with a short real pause after each, since
    // the core's process needs real time to end.
    while (state()["isStarting"] == Value(true)) {
        program->pass(1s);
        std::this_thread::sleep_for(100ms);  // once it is given up, the core has five seconds to end
    }
    EXPECT_THAT(write_json(program->wait_for_answer(restart)), HasSubstr("did not become ready"));
    // One entry means that there was neither a second attempt nor a check. The configuration was
    // accepted at the first start, so a restart doesn't check it again.
    EXPECT_EQ(core_journal(home.path(), "start").size() - before, 1);
}

TEST_F(CoreLife, SaysWhyAFailedChangeHasLeftNoCore) {
    start();
    // Opening the controller takes a new core, and this plan makes that one fail. It also defeats
    // the way back to the earlier settings, so no core is left at the end.
    home.plan_core("answers: [{request: GET /version, status: 500}]");
    program->call_in_vain("patch_tolmo_config", {{"payload", Mapping{{"enable_external_controller", true}}}});
    EXPECT_EQ(state()["mode"], Value("NotRunning"));
    EXPECT_THAT(write_json(program->call("get_core_startup_error")), HasSubstr("did not become ready"));
}

// A start skips the check of a configuration that was accepted before.
TEST_F(CoreLife, RunsWithoutAProfileThatItAcceptedOnceAndRefusesNow) {
    // The first run accepts a profile that the core can't use, because the check is planned to say
    // yes. The second run relies on that, skips the check and meets the refusal only when the core
    // ends.
    home.plan_core("check: {exit: 0}");
    home.write("profiles/L1.yaml", "rules: ['MATCH,no such group']");
    start();
    program->end();
    home.plan_core("{}");
    start();
    EXPECT_THAT(write_json(wait_for_notice("config_validate::boot_error")), HasSubstr("no such group"));
    // The profile is left out and a core runs without it, so the user isn't left without any.
    EXPECT_EQ(state()["mode"], Value("Sidecar"));
}

TEST_F(CoreLife, SaysWhyItsSocketHasNoPlace) {
    auto const folder = home.path() / "run/brask-tolmo";
    // The folder's parent is real, but in the place of the folder itself lies a file, so the
    // socket can't be created. The message must name that path, as the user has to clear it away.
    create_directories(folder.parent_path());
    std::ofstream(folder) << "not a folder";
    start();
    EXPECT_THAT(write_json(program->call("get_core_startup_error")), HasSubstr(folder.string()));
    EXPECT_THAT(running_cores(), IsEmpty());

    // Nothing of the failure may be remembered: once the way is free, an ordinary restart is
    // enough.
    remove(folder);
    program->call("restart_core");
    EXPECT_EQ(chosen_node(), Value("HK 02"));
}

TEST_F(CoreLife, ChangesAreRefusedDuringASlowCheck) {
    start();
    auto const core = only_core();
    home.plan_core("check: {after: 600000}");
    program->send("patch_brask_config", {{"payload", Mapping{{"unified-delay", false}}}});
    // Two entries come from the start. The third is the check of this change, which now goes on
    // until the program is killed.
    ASSERT_TRUE(has_started(3));
    program->begin(
        {{"cmd", "patch_tolmo_config"}, {"args", Mapping{{"payload", Mapping{{"language", "fa"}}}}}});

    // Commands with an answer of their own for this case say "busy", while the others fail with a
    // text. Neither kind may wait for the check or touch the running core.
    EXPECT_EQ(program->call("update_proxy_chain_config_in_runtime")["status"], Value("busy"));
    for (auto const& [command, payload] : std::map<std::string, Mapping>{
             {"restart_core", {}},
             {"patch_brask_config", {{"payload", Mapping{{"ipv6", false}}}}},
         })
        EXPECT_EQ(program->call_in_vain(command, payload)["detail"],
                  Value("configuration update is already running"))
            << command;
    EXPECT_EQ(only_core(), core);
    // The check would not end by itself, so the program is killed instead of being asked to quit.
    program->kill();
}

TEST_F(CoreLife, RunsOnlyAKnownBuild) {
    start();
    auto const before = documents();
    auto const core = only_core();
    // The refusal comes as an ordinary answer with a code in it and not as a failed call. A
    // success is null.
    EXPECT_EQ(program->call("change_brask_core", {{"braskCore", "x"}}),
              Value(Mapping{{"code", "CORE_CHANGE_FAILED"}, {"detail", "invalid brask core: x"}}));
    EXPECT_EQ(documents(), before);
    EXPECT_EQ(only_core(), core);

    EXPECT_EQ(program->call("change_brask_core", {{"braskCore", "tolmo-mihomo-alpha"}}), Value());
    EXPECT_EQ(running_cores().at(0).name, "tolmo-mihomo-alpha");
    EXPECT_EQ(home.document("tolmo.yaml")["brask_core"], Value("tolmo-mihomo-alpha"));

    // A patch can store any name.
    program->call("patch_tolmo_config", {{"payload", Mapping{{"brask_core", "brask-tolmo-script"}}}});
    // The stored name isn't one of the known builds, so the start falls back on the usual one and
    // doesn't run whatever has that name.
    program->call("restart_core");
    EXPECT_EQ(running_cores().at(0).name, "tolmo-mihomo");
}

TEST_F(CoreLife, ABrokenBuildIsNotChosenAndForAMissingOneRunsTheOther) {
    // The test damages and deletes a program file, so it works on a copy of the installation.
    InstalledCopy const installed;
    start({.command = {installed.driver()}});
    auto const before = documents();
    auto const choose = [&] {
        return program->call("change_brask_core", {{"braskCore", "tolmo-mihomo-alpha"}});
    };
    // This empties the file. It still exists, so the choice is tried, fails and must leave the
    // documents and the running core as they were.
    sh(installed.path(), ": > tolmo-mihomo-alpha");
    EXPECT_EQ(choose()["code"], Value("CORE_CHANGE_FAILED"));
    EXPECT_EQ(documents(), before);
    EXPECT_EQ(running_cores().at(0).name, "tolmo-mihomo");

    sh(installed.path(), "rm tolmo-mihomo-alpha");
    // With the file gone the choice itself succeeds, but the other build runs. Compare the case
    // before, where a file was there and was no use.
    EXPECT_EQ(choose(), Value());
    EXPECT_EQ(running_cores().at(0).name, "tolmo-mihomo");
}

TEST_F(CoreLife, ATakenPortIsReplacedForTheSession) {
    // The listener is held in an optional so that the test can release the port later by a reset.
    auto taken = std::optional(http::Listener::tcp("127.0.0.1", 7897).take());
    home.write("tolmo.yaml", "{enable_system_proxy: true, enable_silent_start: true}");
    start();
    program->shell("tray-click");  // only now is there a page that can be told
    // The search passes over 7898 and 7899, the ports of SOCKS and HTTP, and takes 7900. The
    // message names the old and the new port.
    EXPECT_EQ(wait_for_notice("mixed_port::fallback"), Value("7897,7900"));
    EXPECT_TRUE(listens_on(7900));
    EXPECT_EQ(desktop.get("http port"), "7900");
    // The file keeps the user's port, so the replacement ends with the session. The core and the
    // desktop must agree on 7900 meanwhile.
    EXPECT_EQ(home.document("config.yaml")["mixed-port"], Value(7897));

    auto const before = documents();
    auto const core = only_core();
    // Here the user asks for the taken port by name. That is answered with a conflict and not with
    // a silent replacement, and it must change nothing.
    EXPECT_EQ(program->call("save_proxy_ports", ports(7897)),
              Value(Mapping{{"status", "conflict"}, {"port", 7897}, {"transport", "tcp"}}));
    EXPECT_EQ(documents(), before);
    EXPECT_EQ(only_core(), core);
    // The replacement outlasts the refusal and a new build of the configuration.
    program->call("patch_brask_config", {{"payload", Mapping{{"mode", "direct"}}}});
    program->call("restart_core");
    EXPECT_TRUE(listens_on(7900));

    // A port of the user's choice ends it, also the earlier one.
    Mapping const earlier{{"payload", Mapping{{"tolmo_mixed_port", 7897}}}};
    EXPECT_THAT(write_json(program->call_in_vain("patch_tolmo_config", earlier)), HasSubstr("in use"));
    EXPECT_TRUE(listens_on(7900));
    // With the port free again, the same patch that was refused above goes through and ends the
    // replacement.
    taken.reset();
    program->call("patch_tolmo_config", earlier);
    EXPECT_TRUE(listens_on(7897));
    // Saving another port must reach the core, the desktop and both files of settings, which the
    // following lines check one by one.
    EXPECT_EQ(program->call("save_proxy_ports", ports(7910))["status"], Value("saved"));
    EXPECT_TRUE(listens_on(7910));
    EXPECT_EQ(desktop.get("http port"), "7910");
    EXPECT_EQ(home.document("config.yaml")["mixed-port"], Value(7910));
    EXPECT_EQ(home.document("tolmo.yaml")["tolmo_mixed_port"], Value(7910));
}

// As after the removal of a service whose core had such a port.
TEST_F(CoreLife, APortThatOnlyRootMayOpenIsReplacedForTheSessionAndRefusedWithTheReason) {
    NEEDS_OWN_MACHINE;
    home.write("config.yaml", "{mixed-port: 80}");
    start_as_ordinary_user();
    // Ports below 1024 are kept for root by default, so after 80 the next candidate is 1025 and
    // not 81.
    EXPECT_EQ(wait_for_notice("mixed_port::fallback"), Value("80,1025"));
    EXPECT_TRUE(listens_on(1025));
    // A replacement is only for what was stored before. Ports that the user enters now are refused
    // with the system's own reason, the controller's as much as the mixed one.
    for (auto const& patch : {Mapping{{"mixed-port", 81}}, Mapping{{"external-controller", ":81"}}})
        EXPECT_THAT(write_json(program->call_in_vain("patch_brask_config", {{"payload", patch}})),
                    HasSubstr("Permission denied"));
}

TEST_F(CoreLife, OpensItsSocksPortOnceAnotherProgramHasLeftIt) {
    home.write("tolmo.yaml", "{tolmo_socks_enabled: true}");
    auto taken = std::optional(http::Listener::tcp("127.0.0.1", 7898).take());
    start();
    // The core reports 0 for a port that it doesn't serve.
    auto const socks_port = [&] { return program->call("plugin:mihomo|get_base_config")["socksPort"]; };
    // Opening the tray menu makes the program look at the core again. It finds the closed port and
    // tells the page, but takes it neither for a broken setting nor for a reason to restart.
    program->shell("open-tray-menu");
    program->pass(1s);
    EXPECT_EQ(socks_port(), Value(0));
    EXPECT_TRUE(eventually(
        [&] { return write_json(state()["closedListeners"]) == R"([{"listener":"socks","port":7898}])"; }));
    EXPECT_THAT(home.read("logs/latest.log"), Not(HasSubstr("The core differs from its settings")));
    taken.reset();
    // Another look after the port has become free is enough to open it. The list of closed
    // listeners must then be empty again.
    program->shell("open-tray-menu");
    EXPECT_TRUE(eventually([&] { return socks_port() == Value(7898); }));
    EXPECT_TRUE(eventually([&] { return state()["closedListeners"] == Value(List()); }));
}

// The core opens it only at its start, and runs on without it.
TEST_F(CoreLife, SaysThatAnotherProgramHasTheControllersPort) {
    home.write("tolmo.yaml", "{enable_external_controller: true}");
    {
        // The other server lives only in this block. At its end the port is free, so that the
        // restart below can give it to the core.
        http::Server const other(http::Listener::tcp("127.0.0.1", 9097).take(),
                                 [](auto const&, Wait const&) { return http::Answer{.body = "{}"}; });
        start();
        program->shell("open-tray-menu");  // the core may have been too busy to answer the start
        EXPECT_TRUE(eventually([&] {
            return write_json(state()["closedListeners"]) == R"([{"listener":"controller","port":9097}])";
        }));
    }
    program->call("restart_core");
    EXPECT_TRUE(eventually([&] { return state()["closedListeners"] == Value(List()); }));
}

TEST_F(CoreLife, TheDesktopPointsAtThePortThatTheCoreServes) {
    // The two files disagree about the port. The one in "config.yaml" wins, so 7890 is served at
    // first.
    home.write("tolmo.yaml", "{enable_system_proxy: true, tolmo_mixed_port: 7897}");
    home.write("config.yaml", "mixed-port: 7890");
    auto const taken = http::Listener::tcp("127.0.0.1", 7930).take();
    auto const taken_elsewhere = http::Listener::tcp("127.0.0.2", 7911).take();
    start();
    EXPECT_TRUE(listens_on(7890));
    EXPECT_EQ(desktop.get("http port"), "7890");

    // "served" is what the core and the desktop must both have after the patch, and "stored" what
    // both files must say. A patch that fails leaves the numbers of the row before it.
    struct Case {
        std::string_view command;
        Mapping patch;
        bool succeeds;
        int served, stored;
    };
    // The rows build on each other. The first two move the port to 7910 and then to 7911, by one
    // file's key and then by the other's. From there each refusal must end at 7911 again: port 0,
    // a port in use, a hotkey that can't be set, a clash with SOCKS, and an address that isn't
    // free.
    for (auto const& [command, patch, succeeds, served, stored] : std::vector<Case>{
             {"patch_tolmo_config", {{"tolmo_mixed_port", 7910}}, true, 7910, 7910},
             {"patch_brask_config", {{"mixed-port", 7911}}, true, 7911, 7911},
             {"patch_tolmo_config", {{"tolmo_mixed_port", 0}}, false, 7911, 7911},
             {"patch_tolmo_config", {{"tolmo_mixed_port", 7930}}, false, 7911, 7911},
             {"patch_brask_config", {{"mixed-port", 7930}}, false, 7911, 7911},
             // The core has already gone over to the port of a change that fails later.
             {"patch_tolmo_config",
              {{"tolmo_mixed_port", 7912}, {"proxy_host", "localhost"}, {"hotkeys", List::of("fly,F9")}},
              false,
              7911,
              7911},
             {"patch_brask_config", {{"ipv6", false}}, true, 7911, 7911},
             // The port of SOCKS, which is off until then.
             {"patch_tolmo_config",
              {{"tolmo_mixed_port", 7898}, {"tolmo_socks_enabled", true}},
              false,
              7911,
              7911},
             // Only the core finds out that the port isn't free on all addresses.
             {"patch_brask_config", {{"allow-lan", true}}, false, 7911, 7911},
             {"patch_brask_config", {{"allow-lan", false}}, true, 7911, 7911},
         }) {
        SCOPED_TRACE(write_json(patch));
        auto const answer = program->ask({{"cmd", command}, {"args", Mapping{{"payload", patch}}}});
        EXPECT_EQ(answer["err"].is_null(), succeeds) << write_json(answer);
        EXPECT_EQ(program->call("plugin:mihomo|get_base_config")["mixedPort"], Value(served));
        // The mode and the port are joined into one text, such as 'manual'7911, so that a proxy
        // that was turned off by the way is noticed as well.
        EXPECT_EQ(desktop.get("mode") + desktop.get("http port"), fmt::format("'manual'{}", served));
        EXPECT_EQ(home.document("config.yaml")["mixed-port"], Value(stored));
        EXPECT_EQ(home.document("tolmo.yaml")["tolmo_mixed_port"], Value(stored));
    }
}

// It still answers everything else, so only the time shows that the reload never ends.
TEST_F(CoreLife, ACoreThatNeverEndsAReloadIsReplaced) {
    start();
    auto const core = only_core();
    // Only the first reload stays without an answer, so a core that replaces this one isn't
    // affected.
    home.plan_core("answers: [{request: PUT /configs, times: 1, silent: true}]");
    auto const change = program->begin(
        {{"cmd", "patch_brask_config"}, {"args", Mapping{{"payload", Mapping{{"unified-delay", false}}}}}});
    // The clock may be moved only once the reload has arrived. Otherwise the time would pass
    // before the program has begun to wait for it.
    ASSERT_TRUE(eventually([&] {
        return std::ranges::any_of(core_journal(home.path(), "request"), [](Value const& request) {
            return request["target"].text()->view().starts_with("/configs?");
        });
    }));
    program->pass(31s);
    // The change counts as a success, because the new core has started with the changed
    // configuration.
    EXPECT_EQ(program->wait_for_answer(change)["err"], Value());
    EXPECT_NE(only_core(), core);
}

TEST_F(CoreLife, ARestartMovesAPortThatAnotherProgramHasTakenMeanwhile) {
    home.write("tolmo.yaml", "enable_system_proxy: true");
    start();
    // The port becomes free only with the core's death, and the test takes it before the restart.
    kill(only_core(), SIGKILL);
    ASSERT_TRUE(becomes("NotRunning"));
    auto const taken = http::Listener::tcp("127.0.0.1", 7897).take();
    // The new core answers before it applies its configuration. The program must not point the
    // desktop at a port on the strength of that first answer alone.
    home.plan_core("apply-after: 500");
    program->call("restart_core");
    EXPECT_TRUE(listens_on(7900));
    EXPECT_EQ(desktop.get("mode") + desktop.get("http port"), "'manual'7900");
    EXPECT_EQ(wait_for_notice("mixed_port::fallback"), Value("7897,7900"));
}

TEST_F(CoreLife, PortsThatAreSavedDuringARestoreComeAfterIt) {
    start();
    program->call("create_local_backup");
    auto const backup = (*program->call("list_local_backup").list())[0]["filename"];
    // Between its files and its settings' effects, the restore turns the proxy off.
    auto const paused = home.path() / "paused";
    // The script creates a file and then waits until it is gone. So the test sees when the restore
    // has reached the desktop, and decides how long it stays there.
    desktop.break_gsettings(
        fmt::format("touch '{0}'; while [ -e '{0}' ]; do sleep 0.05; done", paused.string()));
    auto const restore =
        program->begin({{"cmd", "restore_local_backup"}, {"args", Mapping{{"filename", backup}}}});
    ASSERT_TRUE(eventually([&] { return exists(paused); }));
    auto const save = program->begin({{"cmd", "save_proxy_ports"}, {"args", ports(7910)}});
    // This question gives the program time to take up the save while the restore is still held.
    state();
    desktop.break_gsettings("");
    // The script ends when the file goes. The repair comes before it, so that later calls of the
    // tool find the ordinary one.
    remove(paused);
    EXPECT_EQ(program->wait_for_answer(restore)["err"], Value());
    EXPECT_EQ(program->wait_for_answer(save)["ok"]["status"], Value("saved"));
    // The restore carries the old port and the save the new one. The new one wins only if the save
    // runs after the whole restore.
    EXPECT_TRUE(listens_on(7910));
    EXPECT_EQ(program->call("get_tolmo_config")["tolmo_mixed_port"], Value(7910));
}

TEST_F(CoreLife, TheProxyIsTakenBackIfAChangeFailsAfterItsRestart) {
    create_directories(home.path() / ".config");
    // A file where the autostart folder should be makes "enable_auto_launch" fail. By then the
    // same patch has already restarted the core for the HTTP port and turned the proxy on.
    std::ofstream(home.path() / ".config/autostart") << "no folder";
    start();
    Mapping const patch{
        {"tolmo_http_enabled", true}, {"enable_auto_launch", true}, {"enable_system_proxy", true}};
    program->call_in_vain("patch_tolmo_config", {{"payload", patch}});
    // The failed patch had turned it on, so it must turn it off again: a change counts as a whole
    // or not at all.
    EXPECT_EQ(desktop.get("mode"), "'none'");
}

TEST_F(CoreLife, TheModeOutlastsARestartAndAnUpdateThatWasRunning) {
    start();
    auto const mode = [&] { return program->call("plugin:mihomo|get_base_config")["mode"]; };
    program->call("patch_brask_mode", {{"payload", "direct"}});
    program->call("restart_core");
    EXPECT_EQ(mode(), Value("direct"));

    home.plan_core("check: {after: 700}");
    write_profile("L1", "HK 01", "HK 03");
    // The update builds its configuration while the mode is still "direct" and then spends its
    // time in the slowed check.
    auto const update = program->begin({{"cmd", "enhance_profiles"}});
    // Two entries come from the start and one from the restart, so the fourth is the check of this
    // update.
    ASSERT_TRUE(has_started(4));
    // The mode may change during an update. What the update loads afterwards was built with the
    // old mode, which must not come back with it.
    program->call("patch_brask_mode", {{"payload", "rule"}});
    program->wait_for_answer(update);
    EXPECT_EQ(mode(), Value("rule"));
}

TEST_F(CoreLife, AFailedLaunchIsRetriedIfItsPortWasTakenMeanwhile) {
    auto const taken = http::Listener::tcp("127.0.0.1", 7897).take();
    std::string const unready = "answers: [{request: GET /version, status: 500}]";
    home.plan_core(unready + "\napply-after: 600000");  // the first core never opens its port
    launch();
    // A request in the journal shows that the first core runs already with port 7900. Only now may
    // the test take that port too, or else the program would have passed over it from the start.
    ASSERT_TRUE(eventually([&] { return !core_journal(home.path(), "request").empty(); }));
    auto const taken_later = http::Listener::tcp("127.0.0.1", 7900).take();
    home.plan_core(unready);
    // The second pair of entries belongs to the next attempt. After it the plan is emptied, so
    // that this core can become ready.
    ASSERT_TRUE(has_started(4));  // a check and a core for each port
    home.plan_core("{}");

    // The message names the first and the last port of the way: 7897 was taken before the launch
    // and 7900 during it.
    EXPECT_EQ(wait_for_notice("mixed_port::fallback"), Value("7897,7901"));
    EXPECT_TRUE(listens_on(7901));
    EXPECT_EQ(program->call("get_core_startup_error"), Value());
    EXPECT_TRUE(eventually(
        [&] { return home.read("logs/latest.log").contains("after mixed proxy port fallback (1/3)"); }));
}

TEST_F(CoreLife, ARefusedProfileAndATakenPortCostNeitherTheCoreNorTheRemedies) {
    NEEDS_OWN_MACHINE;
    auto const taken = http::Listener::tcp("127.0.0.1", 7897).take();
    // The check refuses whatever it is given, so the profile can't be used and the program falls
    // back on something without it.
    home.plan_core("check: {exit: 1, out: refused}");
    home.write("tolmo.yaml",
               "{enable_system_proxy: true, tolmo_socks_enabled: false, enable_tun_mode: true}");
    start();
    // The fallback has to go through the same steps as a profile: the port is replaced, the
    // desktop follows, SOCKS stays off and TUN mode stays on.
    EXPECT_EQ(wait_for_notice("mixed_port::fallback"), Value("7897,7900"));
    EXPECT_EQ(state()["mode"], Value("Sidecar"));
    EXPECT_EQ(desktop.get("http port"), "7900");
    auto const core = program->call("plugin:mihomo|get_base_config");
    EXPECT_EQ(core["mixedPort"], Value(7900));
    EXPECT_EQ(core["socksPort"], Value(0));
    EXPECT_EQ(core["tun"]["enable"], Value(true));

    home.plan_core("{}");
    // Once the check works again, the profile comes back with its remembered node, and the
    // session's replacement port can still be changed.
    EXPECT_EQ(program->call("enhance_profiles")["status"], Value("valid"));
    EXPECT_TRUE(eventually([&] { return chosen_node() == Value("HK 02"); }));
    EXPECT_EQ(program->call("save_proxy_ports", ports(7910))["status"], Value("saved"));
    EXPECT_TRUE(listens_on(7910));
}

TEST_F(CoreLife, PortsStayIfTheCoreDoesNotStartWithTheNewOnes) {
    home.write("tolmo.yaml", "enable_system_proxy: true");
    start();
    auto const before = home.read("config.yaml") + home.read("tolmo.yaml");
    // Neither a change in place nor a reload works, so the program has to try a new core, and the
    // third answer makes that one useless as well.
    home.plan_core(
        "answers: [{request: PATCH /configs, status: 500}, {request: PUT /configs, status: 500}, "
        "{request: GET /version, status: 500}]");
    auto const saving = program->begin({{"cmd", "save_proxy_ports"}, {"args", ports(7910)}});
    // The core that fails, and the one that is to replace it.
    ASSERT_TRUE(has_started(4));
    // From here on a core can start again, so that the way back to the old port succeeds.
    home.plan_core("{}");
    EXPECT_THAT(write_json(program->wait_for_answer(saving)["err"]),
                HasSubstr("failed to activate the proxy port configuration"));
    EXPECT_EQ(home.read("config.yaml") + home.read("tolmo.yaml"), before);
    EXPECT_TRUE(listens_on(7897));
    EXPECT_EQ(desktop.get("http port"), "7897");
}

TEST_F(CoreLife, AControllerIsTakenBackIfTheCoreEndsWithIt) {
    home.write("tolmo.yaml", "enable_external_controller: true");
    home.plan_core("check: {exit: 0}");
    start();
    auto const before = documents();
    // The new address of the controller takes a restart, and the unknown mode makes the core end
    // during it. The check has been planned to notice nothing, so the program learns of it only
    // from the core's end.
    Mapping const patch{{"external-controller", "127.0.0.1:9099"}, {"find-process-mode", "unknown"}};
    EXPECT_THAT(write_json(program->call_in_vain("patch_brask_config", {{"payload", patch}})),
                HasSubstr("invalid find process mode"));
    // Both values came with one patch, so both are taken back, though only one of them was wrong.
    EXPECT_EQ(documents(), before);
    EXPECT_EQ(state()["mode"], Value("Sidecar"));
}

TEST_F(CoreLife, ARememberedNodeIsChosenOnceTheCoreListsIt) {
    home.plan_core("apply-after: 5000");
    start();
    EXPECT_TRUE(eventually([&] {
        // This takes a failed answer, too, as the core may not know the group yet.
        auto const group = program->ask(
            {{"cmd", "plugin:mihomo|get_group_by_name"}, {"args", Mapping{{"groupName", "Main"}}}});
        return group["ok"]["now"] == Value("HK 02");
    }));
}

TEST_F(CoreLife, AChosenNodeThatIsGoneIsToldOnceAndUsedAgainWhenItIsBack) {
    start();
    // With the window closed there is no page to show a lost node, so the program tells of it by a
    // notification, which the test can count.
    program->shell("close-window", {{"window", "main"}});
    auto const update = [&](std::string_view second) {
        write_profile("L1", "HK 01", second);
        EXPECT_EQ(program->call("enhance_profiles")["status"], Value("valid"));
    };
    auto const switch_to = [&](std::string_view uid) {
        auto const switched =
            program->call("patch_profiles_config", {{"profiles", Mapping{{"current", uid}}}});
        EXPECT_EQ(switched["status"], Value("valid"));
    };
    // The node that the core uses and what the program says about lost ones are checked together,
    // since they may arrive one after the other.
    auto const uses = [&](std::string_view node, List const& lost) {
        return eventually([&] { return chosen_node() == node && state()["lostNodes"] == Value(lost); });
    };
    auto const lost = [](std::string_view node, std::string_view used) {
        return List::of(Mapping{{"group", "Main"}, {"node", node}, {"used", used}, {"isDirect", false}});
    };
    // What is mended before it could be told isn't told.
    auto const tells = [&](std::size_t count) {
        return eventually([&] { return program->shell("state")["notifications"].list()->size() == count; });
    };
    update("HK 03");
    // "HK 02" has gone from the list, so the core uses the first node, and the user is told for
    // the first time.
    EXPECT_TRUE(uses("HK 01", lost("HK 02", "HK 01")) && tells(1));
    // The restart finds the same node gone. It isn't told again: the next count is 2, and that is
    // for the other profile.
    program->call("restart_core");
    switch_to("L2");
    EXPECT_TRUE(uses("JP 01", lost("Gone", "JP 01")) && tells(2));
    switch_to("L1");
    EXPECT_TRUE(uses("HK 01", lost("HK 02", "HK 01")) && tells(3));
    update("HK 02");
    // The choice was never overwritten while its node was away, so it is used again as soon as it
    // is back. Nothing is told of that.
    EXPECT_TRUE(uses("HK 02", {}));
    EXPECT_THAT(home.read("profiles.yaml"), AllOf(HasSubstr("now: HK 02"), HasSubstr("now: Gone")));

    // What is used in its place can be kept, too.
    update("HK 03");
    EXPECT_TRUE(uses("HK 01", lost("HK 02", "HK 01")) && tells(4));
    // This stores "HK 01" as the user's choice. When "HK 02" comes back afterwards, the core must
    // stay where it is.
    program->call("keep_used_nodes");
    EXPECT_TRUE(uses("HK 01", {}));
    update("HK 02");
    EXPECT_TRUE(uses("HK 01", {}));

    auto const notifications = program->shell("state")["notifications"];
    EXPECT_EQ(notifications.list()->size(), 4u) << write_json(notifications);
    EXPECT_THAT(write_json((*notifications.list())[0]),
                HasSubstr("“Main” uses “HK 01”, because its node “HK 02” is gone."));
}

TEST_F(CoreLife, AGroupThatIsGoneIsToldUntilTheUserChoosesAnew) {
    start();
    auto const update = [&](std::string_view members) {
        home.write("profiles/L1.yaml", fmt::format(R"(
proxies: [{{name: HK 02, type: socks5, server: a, port: 1}}]
proxy-groups: [{{name: New, type: select, proxies: [{}]}}]
rules: ["MATCH,New"]
)",
                                                   members));
        program->call("enhance_profiles");
    };
    update("HK 02, DIRECT");
    // The group has another name now, but its first node is the one that the user had chosen for
    // "Main", so nothing has changed for the traffic.
    EXPECT_EQ(state()["lostNodes"], Value(List())) << "its node is still in use";
    // The other order puts DIRECT first. Now the chosen node isn't used any more, and the entry
    // still names the group "Main" that no longer exists.
    update("DIRECT, HK 02");
    Value const lost =
        List::of(Mapping{{"group", "Main"}, {"node", "HK 02"}, {"used", "DIRECT"}, {"isDirect", true}});
    EXPECT_TRUE(eventually([&] { return state()["lostNodes"] == lost; }));
    program->call("keep_used_nodes");
    EXPECT_EQ(state()["lostNodes"], lost) << "the user may not want to connect directly";
    // A choice in the new group settles the matter, and the entry for "Main" is dropped from the
    // profile.
    program->call("switch_proxy_node", {{"groupName", "New"}, {"proxyName", "HK 02"}, {"unfix", false}});
    EXPECT_EQ(state()["lostNodes"], Value(List()));
    EXPECT_THAT(home.read("profiles.yaml"), Not(HasSubstr("name: Main\n        now: HK 02")));
}

TEST_F(CoreLife, AChoiceCountsForItsOwnProfileAndOutlastsLoadsWhereverItWasMade) {
    start();
    // This rewrites a profile and makes it the current one, so each call is also a load in which
    // the core could lose or mix up choices.
    auto const set_members = [&](std::string_view uid, std::string_view members) {
        home.write(fmt::format("profiles/{}.yaml", uid), fmt::format(R"(
proxies: [{{name: a, type: socks5, server: a, port: 1}}, {{name: b, type: socks5, server: a, port: 1}}]
proxy-groups: [{{name: Main, type: select, proxies: [{}]}}]
rules: ["MATCH,Main"]
)",
                                                                     members));
        program->call("patch_profiles_config", {{"profiles", Mapping{{"current", uid}}}});
    };
    auto const choose = [&](std::string_view command, std::string_view node) {
        program->call(command,
                      {{"groupName", "Main"}, {"proxyName", node}, {"node", node}, {"unfix", false}});
    };
    set_members("L1", "DIRECT, a");
    choose("switch_proxy_node", "a");
    choose("switch_proxy_node", "DIRECT");
    set_members("L2", "a, b");
    // "a" is the first node here and in use already. The choice must be remembered all the same,
    // as the next load puts DIRECT in front of it.
    choose("switch_proxy_node", "a");
    set_members("L2", "DIRECT, a, b");
    EXPECT_EQ(chosen_node(), Value("a")) << "the core still had the other profile's choice";

    choose("plugin:mihomo|select_node_for_group", "b");  // as in a panel
    // The core's own group GLOBAL isn't in the profile, but a choice in it is kept as well.
    program->call("plugin:mihomo|select_node_for_group", {{"groupName", "GLOBAL"}, {"node", "REJECT"}});
    set_members("L2", "DIRECT, b, a");
    EXPECT_EQ(chosen_node(), Value("b"));
    program->call("restart_core");
    EXPECT_EQ(chosen_node(), Value("b"));
    EXPECT_THAT(home.read("profiles.yaml"), AllOf(HasSubstr("now: b"), HasSubstr("now: REJECT")));
    // Between this choice and the switch there is no time for an ordinary look at the core. The
    // program has to ask for the core's choices before it loads the other profile.
    choose("plugin:mihomo|select_node_for_group", "a");
    set_members("L1", "DIRECT, a, b");
    EXPECT_EQ(chosen_node(), Value("DIRECT"));
    set_members("L2", "DIRECT, b, a");
    EXPECT_EQ(chosen_node(), Value("a")) << "a panel chose it just before the switch";
    choose("plugin:mihomo|select_node_for_group", "b");
    EXPECT_EQ(program->end(), 0);
    // The same holds for the quit: the last choice in a panel is asked for before the core ends.
    EXPECT_THAT(home.read("profiles.yaml"), HasSubstr("now: b"));
}

TEST_F(CoreLife, AChoiceInAPanelOutlastsASwitchEvenIfTheGroupHasADefault) {
    home.write("profiles/L1.yaml", R"(
proxies: [{name: a, type: socks5, server: a, port: 1}]
proxy-groups: [{name: Main, type: select, proxies: [a, DIRECT], default-selected: DIRECT}]
rules: ["MATCH,Main"]
)");
    start();
    // The choice goes to the core directly. After the way through L2 and back, the group would
    // begin with its "default-selected" DIRECT if the program didn't put the choice back.
    program->call("plugin:mihomo|select_node_for_group", {{"groupName", "Main"}, {"node", "a"}});
    for (auto const uid : {"L2", "L1"})
        program->call("patch_profiles_config", {{"profiles", Mapping{{"current", uid}}}});
    EXPECT_EQ(chosen_node(), Value("a"));
}

TEST_F(CoreLife, AChosenNodeOutlastsListsThatLackIt) {
    WebServer site;
    home.write("profiles/L1.yaml", fmt::format(R"(
proxy-providers: {{List: {{type: http, url: '{}', path: list.yaml}}}}
proxy-groups: [{{name: Main, type: select, use: [List]}}]
rules: ["MATCH,Main"]
)",
                                               site.url()));
    auto const answer = [&](std::vector<std::string_view> const& nodes) {
        std::string list = "proxies:\n";
        for (auto const node : nodes)
            list += fmt::format("- {{name: {}, type: socks5, server: a, port: 1}}\n", node);
        site.answer({{.body = list}});
    };
    // The first list must be there before the start, as the group has no nodes but those of the
    // provider.
    answer({"Tokyo", "Paris"});
    start();
    program->call("switch_proxy_node", {{"groupName", "Main"}, {"proxyName", "Paris"}, {"unfix", false}});
    // The first list lacks Paris, so its first node Tokyo is used. The second still has Tokyo, but
    // begins with Berlin, and the group goes by the order and not by what it used last. The third
    // has Paris again, which is then used as before.
    for (std::vector<std::string_view> const& nodes :
         {std::vector{"Tokyo"sv, "Oslo"sv}, {"Berlin", "Tokyo"}, {"Berlin", "Tokyo", "Paris"}}) {
        answer(nodes);
        program->call("plugin:mihomo|update_proxy_provider", {{"providerName", "List"}});
        auto const used = std::ranges::count(nodes, "Paris") > 0 ? "Paris"sv : nodes.front();
        auto const lost =
            used == "Paris" ? List()
                            : List::of(Mapping{
                                  {"group", "Main"}, {"node", "Paris"}, {"used", used}, {"isDirect", false}});
        EXPECT_TRUE(eventually([&] {
            return chosen_node() == Value(used) && state()["lostNodes"] == Value(lost);
        })) << used;
        // The profile must keep Paris through all of this, or there would be nothing to return to.
        EXPECT_THAT(home.read("profiles.yaml"), HasSubstr("now: Paris"));
    }
}

TEST_F(CoreLife, TheEarlierListStandsInWhileTheNewAddressFails) {
    WebServer site({.body = "proxies: [{name: Old, type: socks5, server: a, port: 1}]"}),
        busy({.status = 503});
    auto const profile = [](std::string_view address) {
        return fmt::format(R"(
proxy-providers: {{List: {{type: http, url: '{}', interval: 600}}}}
proxy-groups: [{{name: Main, type: select, use: [List]}}]
rules: ["MATCH,Main"]
)",
                           address);
    };
    // This reads the "proxy" of the provider in the configuration that was written for the core.
    // It is absent while the first address works and set while the earlier list has to stand in.
    auto const way = [&] { return home.document("brask-tolmo.yaml")["proxy-providers"]["List"]["proxy"]; };
    home.write("profiles/L1.yaml", profile(site.url("/")));
    start();
    EXPECT_EQ(way(), Value());
    program->call("save_profile_file", {{"index", "L1"}, {"fileData", profile(busy.url("/"))}});
    // The new address only answers with an error, but the group keeps a usable node.
    EXPECT_EQ(chosen_node(), Value("Old"));
    EXPECT_NE(way(), Value());
    program.reset();
    // The next run has to find the earlier list again without having downloaded it in this
    // session.
    start();
    EXPECT_EQ(chosen_node(), Value("Old"));
    EXPECT_NE(way(), Value());
}

TEST_F(CoreLife, ANodeChosenWhileTheCoreRestartsIsUsedAfterwards) {
    start();
    // The delays leave time for choices while there is no core that could take them, and again
    // while it runs but doesn't list its nodes yet.
    home.plan_core("{start-after: 800, apply-after: 300}");
    auto const restart = program->begin({{"cmd", "restart_core"}});
    EXPECT_TRUE(eventually([&] { return state()["isStarting"] == Value(true); }));
    // The last choice differs from the one in the profile, so "HK 01" at the end can't come from
    // what was remembered before.
    for (auto const node : {"HK 02", "HK 01"})
        program->call("switch_proxy_node", {{"groupName", "Main"}, {"proxyName", node}, {"unfix", false}});
    EXPECT_EQ(program->wait_for_answer(restart)["err"], Value());
    EXPECT_TRUE(eventually([&] { return chosen_node() == Value("HK 01"); }));
    EXPECT_THAT(home.read("profiles.yaml"), HasSubstr("now: HK 01"));
}

TEST_F(CoreLife, ANodeChosenWhileASwitchWaitsForTheCoreIsTheNewProfiles) {
    start();
    // As while it downloads a provider's nodes.
    home.plan_core("answers: [{request: PUT /configs, late: 2000}]");
    auto const change = program->begin(
        {{"cmd", "patch_profiles_config"}, {"args", Mapping{{"profiles", Mapping{{"current", "L2"}}}}}});
    // The core has loaded L2 already, as its node shows, while the program still waits for the
    // answer to the reload.
    EXPECT_TRUE(eventually([&] { return chosen_node() == Value("JP 01"); }));
    program->call("switch_proxy_node", {{"groupName", "Main"}, {"proxyName", "JP 02"}, {"unfix", false}});
    EXPECT_EQ(program->wait_for_answer(change)["err"], Value());
    EXPECT_EQ(chosen_node(), Value("JP 02"));
    // The choice must be stored with L2, although the switch wasn't over, and the one of L1 must
    // not be touched.
    EXPECT_THAT(home.read("profiles.yaml"), AllOf(HasSubstr("now: HK 02"), HasSubstr("now: JP 02")));
}

TEST_F(CoreLife, ANodeThatAFallbackGroupHasDroppedIsUsedAgain) {
    NEEDS_OWN_MACHINE;
    home.write("profiles/L1.yaml", R"(
proxies: [{name: a, type: socks5, server: a, port: 1}, {name: b, type: socks5, server: a, port: 1}]
proxy-groups:
- {name: Main, type: fallback, proxies: [a, b], url: "http://test.example/"}
- {name: Abroad, type: fallback, proxies: [a, b], url: "http://locked.example/", expected-status: 200}
rules: ["MATCH,Main"]
)");
    start();
    // In each group the user's node is fixed, then fails a test with a timeout of 1 and is
    // released, after which the core uses "a" by itself. The program must be able to tell this
    // from a choice of the user.
    for (auto const& [group, url] :
         {std::pair("Main", "http://test.example/"), std::pair("Abroad", "http://locked.example/")}) {
        program->call("switch_proxy_node", {{"groupName", group}, {"proxyName", "b"}, {"unfix", false}});
        EXPECT_EQ(chosen_node(group), Value("b"));
        // As the core does during an outage.
        program->call("plugin:mihomo|delay_proxy_by_name",
                      {{"proxyName", "b"}, {"testUrl", url}, {"timeout", 1}});
        program->call("plugin:mihomo|unfixed_proxy", {{"groupName", group}});
        EXPECT_EQ(chosen_node(group), Value("a"));
    }
    // A network with a default route appears. That is the moment at which the program tries the
    // lost choice again.
    sh("/", "ip link add wlan0 type veth && ip link set wlan0 up && ip route add default dev wlan0");
    EXPECT_TRUE(eventually([&] { return chosen_node() == Value("b"); }));
    // This group accepts one status only. The program doesn't put its node back on the strength of
    // an answer that the group itself might refuse.
    EXPECT_EQ(chosen_node("Abroad"), Value("a")) << "the node may answer with another status";
    sh("/", "ip link delete wlan0");
}

TEST_F(CoreLife, NodesAreTestedOnceThereIsANetwork) {
    NEEDS_OWN_MACHINE;
    home.write("profiles/L1.yaml", R"(
proxies: [{name: a, type: socks5, server: a, port: 1}, {name: b, type: socks5, server: a, port: 1}]
proxy-groups:
- {name: Main, type: select, proxies: [Fast, First]}
- {name: Fast, type: url-test, proxies: [a, b], url: "http://test.example/"}
- {name: First, type: fallback, proxies: [b], url: "http://other.example/"}
rules: ["MATCH,Main"]
)");
    start();
    auto const tested = [&] {
        // A multiset keeps repeated tests apart, so a group that was tested twice isn't equal to
        // the expected one.
        std::multiset<std::string> lists;
        for (auto const& request : core_journal(home.path(), "request"))
            if (auto const target = request["target"].text()->view(); target.ends_with("/healthcheck"))
                lists.emplace(target);
        return lists;
    };
    sh("/", R"(
        ip link add wlan0 type veth
        ip link set wlan0 up arp off
        ip addr add 10.9.0.1/24 dev wlan0
        ip route add default dev wlan0)");
    // "Main" is of the type select and isn't in the list: only groups that decide by their own
    // tests are tested.
    std::multiset<std::string> const expected{"/providers/proxies/Fast/healthcheck",
                                              "/providers/proxies/First/healthcheck"};
    EXPECT_TRUE(eventually([&] { return tested() == expected; })) << testing::PrintToString(tested());
    sh("/", "ip route delete default; sleep 0.5; ip route add default dev wlan0");
    // That nothing happens can only be shown by real waiting, so this gives a second test the time
    // to appear.
    std::this_thread::sleep_for(2s);
    EXPECT_EQ(tested(), expected) << "all nodes answer";
    sh("/", "ip link delete wlan0");
}

TEST_F(CoreLife, AStartWithoutAProfileLogsNoError) {
    remove(home / "profiles.yaml");
    start();
    EXPECT_EQ(state()["mode"], Value("Sidecar"));
    // The program is ended first, so that the log also holds what is written during the quit.
    EXPECT_EQ(program->end(), 0);
    EXPECT_THAT(home.read("logs/latest.log"), Not(HasSubstr("ERROR")));
}

TEST_F(CoreLife, ReturnsToAProfileWhoseDeletionCannotBeSaved) {
    start();
    // A folder in the place of the file makes each attempt to save it fail, for root as well.
    remove(home / "profiles.yaml");
    home.write("profiles.yaml/in-the-way", "");
    EXPECT_THAT(write_json(program->call_in_vain("delete_profile", {{"index", "L1"}})),
                HasSubstr("profiles.yaml"));
    // The deletion has to be undone as a whole: the current profile, its own file, the
    // configuration and the node in the core are all those from before.
    EXPECT_EQ(program->call("get_profiles")["current"], Value("L1"));
    EXPECT_TRUE(exists(home / "profiles/L1.yaml"));
    EXPECT_THAT(home.read("brask-tolmo.yaml"), Not(HasSubstr("JP 01")));
    EXPECT_TRUE(eventually([&] { return chosen_node() == Value("HK 02"); }));

    remove_all(home / "profiles.yaml");
    program->call("delete_profile", {{"index", "L1"}});
    // With the way free the profile goes, and L2 follows. Its remembered node doesn't exist, so
    // its first one is used.
    EXPECT_EQ(chosen_node(), Value("JP 01"));
}

TEST_F(CoreLife, AFullDiskDoesNotCostTheCore) {
    NEEDS_OWN_MACHINE;
    auto const folder = (home / "x").parent_path();
    // The small file system hides what the fixture has written, so the program runs here without a
    // profile.
    ASSERT_EQ(mount("small", folder.c_str(), "tmpfs", 0, "size=2m,mode=700"), 0);
    start();
    auto const first = only_core();
    // 4 MiB don't fit into 2, so the writing stops when the disk is full. The restart after it
    // works because nothing needs to be written for it.
    home.write("filler", std::string(4 << 20, 'x'));
    program->call("restart_core");
    auto const second = only_core();
    EXPECT_NE(second, first);

    // Now the start would have to write its file.
    std::fstream(home / "brask-tolmo.yaml") << "# Altered";
    EXPECT_THAT(write_json(program->call_in_vain("restart_core")), HasSubstr("No space left on device"));
    // The new file can't be written, so the restart must fail before it ends the running core, not
    // after.
    EXPECT_EQ(only_core(), second);

    auto const expect_reason = [&] {  // the lost core's replacement may still be on its way
        std::string reason;
        EXPECT_TRUE(eventually([&] {
            reason = write_json(program->call("get_core_startup_error"));
            return reason.contains("No space left on device");
        })) << reason;
    };
    kill(second, SIGKILL);
    ASSERT_TRUE(becomes("NotRunning"));
    program->call_in_vain("restart_core");
    expect_reason();
    start();
    expect_reason();
    // The program must be gone before the file system is taken off, as a mount that is in use
    // can't be removed.
    program.reset();
    umount(folder.c_str());
}

TEST_F(CoreLife, AStartThatFailsLeavesNoCoreThatWasLaunchedAtOnce) {
    NEEDS_OWN_MACHINE;
    for (int run = 0; run < 2; ++run) {  // the first one completes "config.yaml"
        start();
        EXPECT_TRUE(eventually([&] { return exists(home / ".early-core"); }));
        program->end();
    }
    // It must check the configuration, but can neither do that nor write another. Nobody looks at the changed file.
    auto const accepted = home / ".accepted-config";
    auto const written = last_write_time(accepted);
    home.write(".accepted-config", std::string(64, 'x'));
    // The old time is put back so that the changed content doesn't show, and the program launches
    // a core at once as before.
    last_write_time(accepted, written);
    home.write("brask-tolmo-check.yaml", "");
    std::vector const files{home / "brask-tolmo.yaml", home / "brask-tolmo-check.yaml"};
    // Each file is mounted onto itself. A mount point can't be replaced by renaming another file
    // over it, so what the program would write never arrives there, even for root.
    for (auto const& file : files) ASSERT_EQ(mount(file.c_str(), file.c_str(), nullptr, MS_BIND, nullptr), 0);
    start();
    EXPECT_EQ(state()["mode"], Value("NotRunning"));
    // A core had been launched before the program found out that it couldn't go on. It must not be
    // left running when the start fails.
    EXPECT_THAT(running_cores(), IsEmpty());
    program.reset();
    for (auto const& file : files) umount(file.c_str());
}

TEST_F(CoreLife, KeepsRunningIfTheProxyCannotBeCleared) {
    home.write("tolmo.yaml", "enable_system_proxy: true");
    start();
    auto const first = only_core();
    // Only writing fails. The program can still read the desktop's settings and so knows that the
    // proxy is on.
    desktop.break_gsettings("[ $1 = set ] && exit 1");
    program->call("restart_core");
    auto const core = only_core();
    EXPECT_NE(core, first) << "a restart leaves the proxy as it is";

    // Events are dropped during a quit, so one that is called off must bring the page up to date.
    auto const seen = run_state_events().size();
    // A quit has to turn the proxy off before it ends the core, and that is impossible here. So it
    // is called off, and the core keeps serving the desktop.
    program->call("exit_app");
    wait_for_notice("app_quit::core_stop_failed");
    EXPECT_EQ(only_core(), core);
    EXPECT_GT(run_state_events().size(), seen);
    desktop.break_gsettings("");
}

TEST_F(CoreLife, AStartThatOnlyTheDesktopRefusesIsNoFailureOfTheCore) {
    home.write("tolmo.yaml", "enable_system_proxy: true");
    create_directories(home.path() / "bin");
    // The core itself has no problem here. Its start must count as a success, and the desktop's
    // refusal is reported apart from it.
    desktop.break_gsettings("[ $1 = set ] && exit 1");
    start();
    EXPECT_EQ(state()["mode"], Value("Sidecar"));
    EXPECT_EQ(program->call("get_core_startup_error"), Value());
    EXPECT_THAT(write_json(program->call("get_pending_failures")), HasSubstr("SYSPROXY_SYSTEM_CALL_FAILED"));
    EXPECT_THAT(testing::PrintToString(program->other_lines()), Not(HasSubstr("core_start::error")));
    // The failure keeps the code of the desktop and isn't turned into one that blames the core.
    EXPECT_EQ(program->call_in_vain("restart_core")["code"], Value("SYSPROXY_SYSTEM_CALL_FAILED"));
    desktop.break_gsettings("");
    // With the tool repaired, this restart brings the desktop back in line, which the comparison
    // at the end of the test expects.
    program->call("restart_core");
}

// The proxy is turned off before a core is replaced, and on again afterwards.
TEST_F(CoreLife, TunThatCannotWorkIsTurnedOff) {
    NEEDS_OWN_MACHINE;
    home.write("tolmo.yaml", "enable_tun_mode: true");
    start_as_ordinary_user();
    EXPECT_EQ(state()["mode"], Value("Sidecar"));
    EXPECT_EQ(state()["tunCapable"], Value(false));
    // The setting was stored as on, but this user may not create the device. So the start turns it
    // off, and a later attempt by the page ends the same way.
    EXPECT_EQ(home.document("tolmo.yaml")["enable_tun_mode"], Value(false));

    expect_tun_is_turned_off_again();
}

TEST_F(CoreLife, TunThatTheCoreIsDeniedIsTurnedOff) {
    if (geteuid() != 0) GTEST_SKIP() << "only root has TUN mode without the service";
    home.plan_core("tun: denied");
    start();
    // By its rights the program could have TUN mode, so it lets the setting pass. Only the core's
    // own failure shows that it doesn't work.
    EXPECT_EQ(state()["tunCapable"], Value(true));
    expect_tun_is_turned_off_again();
}

TEST_F(CoreLife, TunStaysOnIfItsSettingCannotBeSaved) {
    NEEDS_OWN_MACHINE;
    home.write("tolmo.yaml", "enable_tun_mode: true");
    start();
    remove(home / "tolmo.yaml");
    home.write("tolmo.yaml/in-the-way", "");
    // The setting can't be stored, so the change fails. TUN mode must then stay on, or the next
    // start would differ from what the user has seen.
    program->call_in_vain("patch_tolmo_config", {{"payload", Mapping{{"enable_tun_mode", false}}}});
    EXPECT_EQ(state()["tunActive"], Value(true));
}

TEST_F(CoreLife, ARestoreLeavesTunOffWhereItCannotWork) {
    NEEDS_OWN_MACHINE;
    home.write("tolmo.yaml", "enable_tun_mode: true");
    start();
    program->call("create_local_backup");
    auto const backup = (*program->call("list_local_backup").list())[0]["filename"];
    // TUN mode is turned off after the backup was made, so only the restore can turn it on again.
    program->call("patch_tolmo_config", {{"payload", Mapping{{"enable_tun_mode", false}}}});
    start_as_ordinary_user();
    program->call("restore_local_backup", {{"filename", backup}});
    wait_for_notice("tun_mode::auto_disabled");
    // The notice has been taken by the wait above, so this would find a second one. The user is
    // told once.
    EXPECT_THAT(testing::PrintToString(program->other_lines()), Not(HasSubstr("auto_disabled")));
    EXPECT_EQ(state()["mode"], Value("Sidecar"));
    EXPECT_EQ(home.document("tolmo.yaml")["enable_tun_mode"], Value(false));
}

TEST_F(CoreLife, SaysIfTunCouldNotBeTurnedOff) {
    NEEDS_OWN_MACHINE;
    start_as_ordinary_user();
    // The frozen core holds up the patch after its check, so that only the next check fails.
    auto const core = only_core();
    freeze(core);
    program->send("patch_tolmo_config", {{"payload", Mapping{{"enable_tun_mode", true}}}});
    // The setting in the written file shows that this change has passed its own check. The plan
    // that refuses all checks may come only now.
    ASSERT_TRUE(
        eventually([&] { return home.document("brask-tolmo.yaml")["tun"]["enable"] == Value(true); }));
    home.plan_core("check: {exit: 1, out: refused}");
    kill(core, SIGCONT);
    wait_for_notice("tun_mode::auto_disable_failed");
    // Taking the setting back needs a check as well. That one is refused, so the setting stays on
    // and the notice says that it couldn't be undone.
    EXPECT_EQ(home.document("tolmo.yaml")["enable_tun_mode"], Value(true));

    home.plan_core("{}");
    program->call("patch_tolmo_config", {{"payload", Mapping{{"enable_tun_mode", true}}}});
    wait_for_notice("tun_mode::auto_disabled");
    EXPECT_EQ(home.document("tolmo.yaml")["enable_tun_mode"], Value(false));
}

TEST_F(CoreLife, ALoadThatAPanelOrdersChoosesNoNodes) {
    home.write("profiles.yaml", R"(current: L1
items: [{uid: L1, type: local, file: L1.yaml, selected: [{name: Main, now: gone}]}])");
    home.write("profiles/L1.yaml", R"(proxies: [{name: a, type: direct}]
proxy-groups: [{name: Main, type: select, proxies: [DIRECT, a], default-selected: a, include-all-proxies: true}])");
    start();
    auto const node = [&] {
        return program->call("plugin:mihomo|get_proxy_by_name", {{"proxyName", "Main"}})["now"];
    };
    // The remembered node doesn't exist, so the group's own default "a" is used.
    EXPECT_TRUE(eventually([&] { return node() == Value("a"); }));
    // The request goes straight to the core's socket, past the program, as a panel would send it.
    http::Request const reload{.method = "PUT",
                               .url = "http://core/configs",
                               .body = R"({"path": "", "payload": ""})",
                               .socket = program->home() / "run/brask-tolmo/core.sock"};
    // The program's last look after its start may come in between.
    EXPECT_TRUE(eventually([&] {
        EXPECT_EQ(http::send(reload, Wait(5min))->status, 204);
        return node() == Value("DIRECT");
    })) << "the core has been told of a node that is gone";
    // The core now uses the first node and not the default. The program leaves this alone until it
    // looks at the core again, which opening the menu brings about.
    program->shell("open-tray-menu");
    EXPECT_TRUE(eventually([&] { return node() == Value("a"); }));
    EXPECT_THAT(home.read("profiles.yaml"), HasSubstr("now: gone"));
}

// A panel works on the core's own interface.
TEST_F(CoreLife, WhatOtherProgramsChangeAboutItIsTakenBackButNotTheMode) {
    NEEDS_OWN_MACHINE;
    if (!Descriptor(open("/dev/net/tun", O_RDWR | O_CLOEXEC))) GTEST_SKIP() << "no TUN here";
    home.plan_core("tun: device");
    home.write("tolmo.yaml", "{enable_system_proxy: true, enable_tun_mode: true}");
    start();
    program->shell("close-window", {{"window", "main"}});
    auto const core = only_core();
    http::Request const request{.url = "http://core/configs",
                                .socket = program->home() / "run/brask-tolmo/core.sock"};
    // The core is asked directly, so the program's own picture of its settings plays no part in
    // the comparison.
    auto const settings = [&] {
        auto const reply = http::send(request, Wait(5min));
        return reply ? read_json(reply->body).value_or({}) : Value();  // none between two cores
    };
    // A successful PATCH is answered with 204. The request is copied, so that the one for reading
    // stays as it is.
    auto const change = [&](std::string settings) {
        auto patch = request;
        patch.method = "PATCH";
        patch.body = std::move(settings);
        EXPECT_EQ(http::send(patch, Wait(5min))->status, 204);
    };
    // The next change of our own keeps it.
    change(R"({"mode": "direct"})");
    program->call("patch_brask_config", {{"payload", Mapping{{"unified-delay", false}}}});
    // The mode is the one setting that others may change for good. The program takes it over into
    // its own file before it loads a configuration of its own.
    EXPECT_EQ(home.document("config.yaml")["mode"], Value("direct"));
    EXPECT_EQ(settings()["mode"], Value("direct"));

    auto before = settings();
    auto const is_taken_back = [&] { return eventually([&] { return settings() == before; }); };
    // Both ports are set right without any action of the test, unlike the settings further down,
    // for which the menu has to be opened.
    for (auto const* port : {R"({"mixed-port": 0})", R"({"mixed-port": 7900, "allow-lan": true})"}) {
        change(port);
        EXPECT_TRUE(is_taken_back()) << port << write_json(settings());
    }
    // Nobody tells of these.
    change(R"({"log-level": "debug", "ipv6": false})");
    program->shell("open-tray-menu");
    EXPECT_TRUE(is_taken_back()) << write_json(settings());
    change(R"({"mode": "global"})");
    program->shell("open-tray-menu");
    EXPECT_TRUE(eventually([&] { return home.document("config.yaml")["mode"] == Value("global"); }));
    EXPECT_EQ(settings()["mode"], Value("global"));
    // All of this has gone on in one and the same core: settings are taken back without a restart.
    EXPECT_EQ(only_core(), core);

    // The mode has changed since the last comparison, so what counts as the right state is read
    // anew.
    before = settings();
    change(R"({"tun": {"enable": false}})");
    EXPECT_TRUE(is_taken_back()) << write_json(settings());
    EXPECT_THAT(write_json(List(program->other_lines())), Not(HasSubstr("notification")));

    // What takes the settings back may still be at work.
    Mapping const turn_off{{"cmd", "patch_tolmo_config"},
                           {"args", Mapping{{"payload", Mapping{{"enable_tun_mode", false}}}}}};
    // The patch is repeated until it is accepted, because it can be refused while the program is
    // still busy with the core.
    ASSERT_TRUE(eventually([&] { return program->ask(turn_off)["err"].is_null(); }));
    // Now the user's setting is off, so it is a tunnel that someone else turns on that has to be
    // taken back.
    before = settings();
    // The device that it had may still be busy.
    ASSERT_TRUE(eventually([&] {
        change(R"({"tun": {"enable": true}})");
        return settings() != before;
    }));
    EXPECT_TRUE(is_taken_back()) << write_json(settings());
}

TEST_F(CoreLife, AnAdministratorHasTunWithoutTheService) {
    NEEDS_OWN_MACHINE;
    home.write("tolmo.yaml", "enable_tun_mode: true");
    start();
    EXPECT_EQ(state()["mode"], Value("Sidecar"));
    EXPECT_EQ(state()["tunActive"], Value(true));
    program->call("restart_core");
    EXPECT_EQ(state()["tunActive"], Value(true));
    program->call("patch_tolmo_config", {{"payload", Mapping{{"enable_tun_mode", false}}}});
    EXPECT_EQ(state()["tunActive"], Value(false));
}

// After a reload, the core would keep the tunnel beside the next one.
TEST_F(CoreLife, IsReplacedRatherThanReloadedIfItsWireGuardTunnelMayBeInUse) {
    NEEDS_OWN_MACHINE;
    home.write("profiles/L1.yaml", R"(
proxies:
- {name: W, type: wireguard, server: a, port: 1, ip: 10.0.0.2,
   private-key: eCtXsJZ27+4PbhDkHnB923tkUn2Gj59wZw5wFA75MnU=, public-key: Cr8hWlKvtDt7nrvf+f0brNQQzabAqrjfBvas9pmowjo=}
proxy-groups: [{name: Main, type: select, proxies: [W]}]
rules: ['MATCH,Main']
)");
    home.plan_core("connections: 1");  // which goes directly
    start();
    auto core = only_core();
    auto const is_replaced_by = [&](std::string_view command, Mapping const& payload) {
        program->call(command, {{"payload", payload}});
        return std::exchange(core, only_core()) != core;
    };
    // The value is turned round for each change. With the same one twice there would be nothing to
    // load, and the question whether the core is replaced would not come up.
    bool delay = true;
    auto const is_replaced_by_change = [&] {
        return is_replaced_by("patch_brask_config", {{"unified-delay", delay = !delay}});
    };
    auto const is_replaced_by_tun = [&](bool on) {
        return is_replaced_by("patch_tolmo_config", {{"enable_tun_mode", on}});
    };
    WebServer site;
    site.hold(true);
    // The futures are kept because the destructor of one from std::async waits for its thread.
    // Dropped at once, each download would block the test.
    std::vector<std::future<bool>> downloads;
    // The site holds its answers, so each download is a connection through the core that stays
    // open. The function returns only after its request has reached the site, when the core surely
    // knows the connection.
    auto const download = [&] {
        auto const before = site.requests(0).size();
        downloads.push_back(std::async(std::launch::async, [&] {
            return http::send({.url = site.url(), .proxy = "http://127.0.0.1:7897"}, Wait(5min)).ok();
        }));
        site.requests(before + 1);
    };
    // The only connection goes directly and makes no use of the tunnel, so a reload is enough.
    EXPECT_FALSE(is_replaced_by_change()) << "though no connection uses it";
    download();
    EXPECT_TRUE(is_replaced_by_change());
    download();
    EXPECT_TRUE(is_replaced_by_tun(true));
    download();
    // With TUN mode on, a new core means a while without a device. This weighs more than the
    // doubled tunnel, so the core is reloaded.
    EXPECT_FALSE(is_replaced_by_change()) << "so that all traffic left directly meanwhile";
    EXPECT_TRUE(is_replaced_by_tun(false));

    home.plan_core("{}");
    program->call("restart_core");
    core = only_core();
    // Without connections a new core costs nothing, so it is taken even though the tunnel may not
    // be in use.
    EXPECT_TRUE(is_replaced_by_change()) << "though there was no connection to lose";
}

// The stand-in core makes a real one, which carries nothing.
class CoreLifeWithTun : public CoreLife {
protected:
    // The plan and the setting are written before each test starts the program. A skip here leaves
    // out the whole test, so the tests themselves need no such condition.
    void SetUp() override {
        NEEDS_OWN_MACHINE;
        if (!Descriptor(open("/dev/net/tun", O_RDWR | O_CLOEXEC))) GTEST_SKIP() << "no TUN here";
        home.plan_core("tun: device");
        home.write("tolmo.yaml", "enable_tun_mode: true");
    }
};

TEST_F(CoreLifeWithTun, TunIsShownAsOnAlsoWhileTheCoreHangs) {
    start();
    auto const is_active = [&] { return state()["tunActive"] == Value(true); };
    ASSERT_TRUE(eventually(is_active));
    auto const core = only_core();
    // The device stays while the core is stopped. The program can't ask the core, but it must not
    // conclude from the silence that TUN mode is off.
    kill(core, SIGSTOP);
    program->call("patch_tolmo_config", {{"payload", Mapping{{"enable_system_proxy", true}}}});
    EXPECT_TRUE(is_active());
    kill(core, SIGCONT);
    EXPECT_TRUE(eventually(is_active));
    // The pause was short, so it must not have cost the core its place.
    EXPECT_EQ(only_core(), core);
}

TEST_F(CoreLifeWithTun, AnAdministratorsNamesGoToTheCoreAlone) {
    home.write("config.yaml", "tun: {device: tolmo0}");
    // NetworkManager has given its device all names, too.
    create_directories(home.path() / "bin");
    auto const tool = home.path() / "bin/resolvectl";
    // The script takes the place of systemd's tool. Asked for the domains, it shows that the link
    // eth0 also claims all names with "~.", besides its own "lan". Each call is noted in a file
    // without its first argument.
    std::ofstream(tool) << R"(#!/bin/sh
shift
if [ "$*" = domain ]; then
    echo 'Link 900 (eth0): ~. lan'
    echo "Link $(ip -o link show tolmo0 | cut -d: -f1) (tolmo0): ~."
fi
echo $* >>$HOME/asked
)";
    permissions(tool, std::filesystem::perms::owner_all);
    std::filesystem::create_directories("/run/systemd/resolve");
    // The script's folder comes first in PATH, so that it is found before the system's own tool.
    start({.environment = {{"PATH", fmt::format("{}:{}", tool.parent_path().string(), getenv("PATH"))}}});
    auto const is_asked = [&](std::string const& line) {
        // The line end is part of the search, so that a longer command with the same beginning
        // doesn't count.
        return eventually(
            [&] { return read_text(home.path() / "asked").value_or("").contains(line + "\n"); });
    };
    sh("/", "ip addr add 198.18.0.1/30 dev tolmo0");
    // Link 900 must lose its claim to all names and keep "lan". Otherwise names would still be
    // asked past the core.
    EXPECT_TRUE(is_asked("domain 900 lan"));

    // While another VPN has the traffic, the core isn't asked.
    sh("/", R"(
        ip rule add priority 9001 not dport 53 lookup main suppress_prefixlength 0
        ip link add vpn0 type veth
        ip link set vpn0 up
        ip route add 128.0.0.0/1 dev vpn0)");
    // The entry names the tunnel's device by its number, which is read from the system here
    // because it differs from run to run.
    EXPECT_TRUE(is_asked("revert " + std::string(trimmed(sh("/", "ip -o link show tolmo0 | cut -d: -f1")))));
    sh("/", "ip link delete vpn0");
    sh("/", "ip rule delete priority 9001");
    std::filesystem::remove_all("/run/systemd");
}

TEST_F(CoreLife, TheControllersSettingsRestartTheCoreOnlyWhileItIsOpen) {
    start();
    auto const restarts = [&](std::string_view command, Mapping patch) {
        auto const core = only_core();
        program->call(command, {{"payload", std::move(patch)}});
        return only_core() != core;
    };
    // The controller is closed, so a new secret concerns nobody: the core isn't even reloaded, as
    // the next line shows.
    EXPECT_FALSE(restarts("patch_brask_config", {{"secret", "a"}}));
    EXPECT_EQ(reloads(), 0);
    EXPECT_FALSE(restarts("patch_brask_config", {{"tls", Mapping{{"custom-certifactes", List::of("x")}}}}));
    EXPECT_EQ(reloads(), 1) << "nodes may need these certificates";
    // From here on the controller is open. The core reads its settings at the start only, so each
    // of these changes takes a new one.
    EXPECT_TRUE(restarts("patch_tolmo_config", {{"enable_external_controller", true}}));
    EXPECT_TRUE(restarts("patch_brask_config", {{"secret", "b"}}));
    EXPECT_TRUE(restarts("patch_brask_config", {{"external-ui", "board"}}));
}

TEST_F(CoreLife, OtherGeoDataTakeAnotherCore) {
    start();
    // The last patch removes the key that the one before it has set. Going back to the usual kind
    // of data takes another core just as well.
    for (auto const& patch : {Mapping{{"geox-url", Mapping{{"asn", "https://a.example"}}}},
                              Mapping{{"geodata-mode", true}}, Mapping{{"geodata-mode", Value()}}}) {
        auto const core = only_core();
        program->call("patch_brask_config", {{"payload", patch}});
        EXPECT_NE(only_core(), core) << write_json(patch);
    }
}

TEST_F(CoreLife, MissingGeoDataComeWhileTheProfileIsInUse) {
    // The site answers, but not with geo data. That must count as missing data and not end up in
    // the core.
    WebServer site({.body = "<html>"});
    home.write("profiles/L1.yaml", fmt::format("{{geox-url: {{geosite: '{}'}}, rules: ['GEOSITE,cn,DIRECT', "
                                               "'MATCH,REJECT']}}",
                                               site.url()));
    start();
    auto const rules = [&] { return program->call("get_runtime_config")["rules"]; };
    auto const missing = [&] { return program->call("get_runtime_state")["missingGeoData"]; };
    EXPECT_EQ(program->call("get_runtime_state")["profileProblem"], Value());
    // The profile works without the rule that needs the data, and this isn't a problem of the
    // profile. What comes last stays in its place.
    EXPECT_THAT(write_json(rules()), AllOf(Not(HasSubstr("GEOSITE")), EndsWith(R"("MATCH,REJECT"])")));
    EXPECT_TRUE(eventually([&] { return missing()["fault"]["values"]["file"] == Value("GeoSite.dat"); }));

    site.answer({{.body = some_lists()}});
    // The data come with the next try, and the rule that was left out returns at its old place.
    program->call("enhance_profiles");
    EXPECT_TRUE(eventually([&] { return missing() == Value(); }));
    EXPECT_EQ(rules(), Value(List::of("GEOSITE,cn,DIRECT", "MATCH,REJECT")));
    program->end();  // the stand-in doesn't report the profile's "geox-url"
}

TEST_F(CoreLife, GeoDataComeEvenIfTheSiteOfOthersIsSilent) {
    WebServer site({.body = some_lists()});
    home.write("profiles/L1.yaml",
               fmt::format("{{geox-url: {{asn: 'http://127.0.0.2:1/', geosite: '{}'}}, "
                           "rules: ['GEOSITE,cn,DIRECT', 'IP-ASN,1,DIRECT', 'MATCH,REJECT']}}",
                           site.url()));
    start();
    EXPECT_TRUE(eventually(
        [&] { return write_json(program->call("get_runtime_config")["rules"]).contains("GEOSITE"); }));
    program->end();  // the stand-in doesn't report the profile's "geox-url"
}

TEST_F(CoreLife, ARestartDoesWithoutGeoDataThatAreGone) {
    home.write("geo-data/shared/GeoSite.dat", some_lists());
    home.write("profiles/L1.yaml",
               "{geox-url: {geosite: 'http://127.0.0.1:1/'}, rules: ['GEOSITE,cn,DIRECT', 'MATCH,REJECT']}");
    start();
    auto const rules = [&] { return write_json(program->call("get_runtime_config")["rules"]); };
    EXPECT_THAT(rules(), HasSubstr("GEOSITE"));
    // Both the shared copy and the one that the core uses are removed, so there is nothing left to
    // restore them from.
    for (std::string const folder : {"geo-data/shared/", "geo-data/in-use/"})
        std::filesystem::remove(home / (folder + "GeoSite.dat"));
    program->call("restart_core");
    // The restart has to build the configuration anew. With the old one, the core would be told of
    // data that it can't find.
    EXPECT_THAT(rules(), Not(HasSubstr("GEOSITE")));
    program->end();  // the stand-in doesn't report the profile's "geox-url"
}

TEST_F(CoreLife, GeoDataThatOnlyTheCoreFindsDamagedCostNoProfile) {
    home.write("profiles/L1.yaml",
               "{geox-url: {geosite: 'http://127.0.0.1:1/'}, rules: ['GEOSITE,cn,DIRECT', 'MATCH,REJECT']}");
    start();
    // The content changes in a way that the program doesn't recognise, so only the core's check
    // fails. The data must get the blame and not the profile.
    home.write("geo-data/in-use/GeoSite.dat", some_lists(std::string(1, '\0')));
    program->call("restart_core");
    EXPECT_EQ(program->call("get_runtime_state")["profileProblem"], Value());
    EXPECT_EQ(program->call("get_runtime_config")["rules"], Value(List::of("MATCH,REJECT")));
    program->end();  // the stand-in doesn't report the profile's "geox-url"
}

TEST_F(CoreLife, WithoutGeoDataTheRestUsesTheNodeThatTheUserHasChosen) {
    home.write("profiles/L1.yaml", R"(
geox-url: {geosite: 'http://127.0.0.1:1/'}
proxies: [{name: a, type: socks5, server: a, port: 1}, {name: b, type: socks5, server: a, port: 1}]
proxy-groups: [{name: Main, type: select, proxies: [DIRECT, a, b]}]
rules: ['GEOSITE,x,Main', 'MATCH,DIRECT']
)");
    start();
    // The rest has a group of its own, whose name the program gives away here. The test needs it
    // to ask the core which node this group uses.
    auto const rest = program->call("get_lists_revision")["rest"].text()->str();
    auto const group = [&](std::string_view name) {
        return program->call("plugin:mihomo|get_proxies")["proxies"][name];
    };
    // The group follows the user's choice in "Main", with one exception: for DIRECT it takes the
    // first real node, "a". Traffic that would need the data to be judged isn't sent out directly.
    for (auto const& [chosen, used] : {std::pair("b", "b"), std::pair("DIRECT", "a"), std::pair("b", "b")}) {
        program->call("switch_proxy_node", {{"groupName", "Main"}, {"proxyName", chosen}, {"unfix", false}});
        EXPECT_TRUE(eventually([&] { return group(rest)["now"] == Value(used); })) << chosen;
    }
    program->call("restart_core");
    EXPECT_TRUE(eventually([&] { return group(rest)["now"] == Value("b"); }));
    // The additional group must not show up among those that the user can choose from, nor, as the
    // end of the test checks, in the profile.
    EXPECT_EQ(group("GLOBAL")["all"], Value(List::of("DIRECT", "REJECT", "a", "b", "Main")));
    EXPECT_EQ(program->end(), 0);
    EXPECT_THAT(home.read("profiles.yaml"), Not(HasSubstr(rest)));
}

TEST_F(CoreLife, MissingGeoDataAreTriedAgainOnceTheUserChoosesAnotherNode) {
    WebServer site({.body = "<html>"});
    home.write("profiles/L1.yaml", fmt::format(R"(
geox-url: {{geosite: '{}'}}
proxies: [{{name: a, type: socks5, server: a, port: 1}}]
proxy-groups: [{{name: Main, type: select, proxies: [DIRECT, a]}}]
rules: ['GEOSITE,cn,Main']
)",
                                               site.url()));
    start();
    // Each failed try makes the next pause longer. The clock is moved on until four requests have
    // come, so that the following wait is longer than the limit below.
    EXPECT_TRUE(eventually([&] {
        program->pass(40s);
        std::this_thread::sleep_for(300ms);  // or else the core would seem to hang
        return site.requests().size() >= 4;
    })) << "so the next pause takes two minutes";
    site.answer({{.body = some_lists()}});
    auto const begun = std::chrono::steady_clock::now();
    program->call("switch_proxy_node", {{"groupName", "Main"}, {"proxyName", "a"}, {"unfix", false}});
    EXPECT_TRUE(eventually([&] { return program->call("get_runtime_state")["missingGeoData"] == Value(); }));
    // The clock isn't moved here. If the data come within a minute of real time, the choice of the
    // node has brought them and not the end of the pause.
    EXPECT_LT(std::chrono::steady_clock::now() - begun, 60s * slowness);
    program->end();  // the stand-in doesn't report the profile's "geox-url"
}

TEST_F(CoreLife, GeoDataThatComeDirectlyAreLeftForAnotherNodeAfterAMinute) {
    auto const site = *http::Listener::tcp("127.0.0.1", 0);
    home.write("profiles/L1.yaml", fmt::format(R"(
geox-url: {{geosite: 'http://127.0.0.1:{}/'}}
proxies: [{{name: a, type: socks5, server: a, port: 1}}]
proxy-groups: [{{name: Main, type: select, proxies: [DIRECT, a]}}]
rules: ['GEOSITE,cn,Main']
)",
                                               site.port()));
    start();
    Wait const limit(5min);
    // MSG_NOSIGNAL turns writing to a closed connection into an error. Otherwise the signal for it
    // would end the whole test program.
    auto const send = [](Descriptor const& to, std::string const& text) {
        ::send(to.get(), text.data(), text.size(), MSG_NOSIGNAL);
    };
    auto const lists = some_lists(std::string(100, 'x'));
    auto const answer = fmt::format("HTTP/1.1 200 OK\r\nContent-Length: {}\r\n\r\n{}", lists.size(), lists);
    // The connection is accepted and dropped at once, so the first way to the data fails and the
    // program goes on to the direct one.
    site.accept(limit).take();  // through the core, which fails
    auto const direct = site.accept(limit).take();
    // A hundred bytes are held back. The download is then under way but never complete, and there
    // are enough bytes left to show a sign of life before each look.
    auto left = answer.size() - 100;
    send(direct, answer.substr(0, left));
    program->call("switch_proxy_node", {{"groupName", "Main"}, {"proxyName", "a"}, {"unfix", false}});
    auto const next_try = [&] {
        send(direct, answer.substr(left++, 1));
        return site.accept(Wait(500ms));
    };
    // The node has just been chosen and the direct download still moves, so it isn't given up yet.
    auto through_core = next_try();
    EXPECT_FALSE(through_core) << "the user may still be looking for a node that works";
    while (!through_core) {
        // After a minute of the program's time the chosen node gets its turn, and a new connection
        // through the core arrives.
        program->pass(61s);
        through_core = next_try();
    }
    send(*through_core, answer);
    EXPECT_TRUE(eventually([&] { return program->call("get_runtime_state")["missingGeoData"] == Value(); }));
    program->end();  // the stand-in doesn't report the profile's "geox-url"
}

TEST_F(CoreLife, DownloadedListsThatComeToNeedGeoDataAreNoticed) {
    home.write("profiles/L1.yaml", R"(
geox-url: {asn: 'http://127.0.0.1:1/'}
proxies: [{name: a, type: socks5, server: a, port: 1}]
rule-providers:
  near: {type: http, behavior: classical, url: 'http://127.0.0.1:1/near'}
  far: {type: http, behavior: classical, url: 'http://127.0.0.1:1/far'}
rules: ['RULE-SET,far,a', 'RULE-SET,near,DIRECT', 'MATCH,DIRECT']
)");
    start();
    auto const config = [&] { return program->call("get_runtime_config"); };
    // The test writes the list to the path that the configuration gives for it, as if the core had
    // downloaded it. The program must notice by itself that the new content needs data that aren't
    // there.
    auto const comes_to_need_them = [&](std::string_view list, std::string_view first_rule) {
        home.write("core/" + config()["rule-providers"][list]["path"].text()->str(), "payload: ['IP-ASN,1']");
        program->pass(1min);  // once: the core's check would else take too long
        return eventually([&] {
            auto const rules = write_json(config()["rules"]);
            return rules.starts_with(fmt::format(R"(["{})", first_rule)) &&
                   rules.ends_with(R"("MATCH,REJECT"])");
        });
    };
    // Only "near" is left out, so the rule for "far" comes first. The profile ends in DIRECT, but
    // the rules now end in REJECT, so that nothing goes out directly for want of a list.
    EXPECT_TRUE(comes_to_need_them("near", "RULE-SET,far,a"));
    EXPECT_EQ(program->call("get_runtime_state")["missingGeoData"]["files"], Value(List::of("ASN.mmdb")));
    EXPECT_TRUE(comes_to_need_them("far", "AND,((DOMAIN-REGEX,")) << "while they are missing already";
}

TEST_F(CoreLife, DownloadedListsAreLookedAtBetweenTheTriesForGeoData) {
    WebServer site({.body = "<html>"});
    home.write("profiles/L1.yaml", fmt::format(R"(
geox-url: {{geosite: '{}', asn: 'http://127.0.0.1:1/'}}
dns: {{enable: true, nameserver: [127.0.0.1], nameserver-policy: {{'rule-set:list': '127.0.0.1#a'}}}}
proxies: [{{name: a, type: socks5, server: a, port: 1}}]
rule-providers: {{list: {{type: http, behavior: classical, url: 'http://127.0.0.1:1/list'}}}}
rules: ['GEOSITE,cn,DIRECT', 'MATCH,DIRECT']
)",
                                               site.url()));
    start();
    // Five failed tries make the next pause long. What happens within the 15 seconds below can
    // then not come from another try for the data.
    EXPECT_TRUE(eventually([&] {
        program->pass(40s);
        std::this_thread::sleep_for(300ms);  // or else the core would seem to hang
        return site.requests().size() >= 5;
    })) << "so the next pause takes eight minutes";
    auto const config = [&] { return program->call("get_runtime_config"); };
    home.write("core/" + config()["rule-providers"]["list"]["path"].text()->str(), "payload: ['IP-ASN,1']");
    program->pass(15s);
    // The list has come to need data that are missing, and the name servers' policy refers to it.
    // It has to go there too, not just from the rules.
    EXPECT_TRUE(eventually([&] { return !write_json(config()["dns"]).contains("rule-set:list"); }));
    program->end();  // the stand-in doesn't report the profile's "geox-url"
}

TEST_F(CoreLife, GeoDataAreTriedAlsoIfBothADownloadedListAndTheNameServersNeedThem) {
    home.write("profiles/L1.yaml", R"(
geox-url: {asn: 'http://127.0.0.1:1/', mmdb: 'http://127.0.0.1:1/'}
dns: {enable: true, nameserver: [127.0.0.1], fallback: [127.0.0.1]}
proxies: [{name: a, type: socks5, server: a, port: 1}]
rule-providers: {list: {type: http, behavior: classical, url: 'http://127.0.0.1:1/list'}}
rules: ['RULE-SET,list,a', 'MATCH,DIRECT']
)");
    start();
    auto const config = program->call("get_runtime_config");
    // The list asks for one file and the name servers need another. Both must appear in one list
    // of missing files, and the fault shows that they have also been tried.
    home.write("core/" + config["rule-providers"]["list"]["path"].text()->str(), "payload: ['IP-ASN,1']");
    program->call("restart_core");
    EXPECT_TRUE(eventually([&] {
        auto const missing = program->call("get_runtime_state")["missingGeoData"];
        return missing["files"] == Value(List::of("ASN.mmdb", "geoip.metadb")) && !missing["fault"].is_null();
    }));
}

// It would go on taking them for empty, and send out directly what they should lead through a node.
TEST_F(CoreLife, ACoreThatHasLookedIntoMissingGeoDataIsReplacedOnceTheyCome) {
    WebServer site({.body = "<html>"});
    auto const write = [&](std::string_view uid, std::string_view rest) {
        home.write(fmt::format("profiles/{}.yaml", uid),
                   fmt::format("geox-url: {{geosite: '{}'}}\n"
                               "proxies: [{{name: a, type: socks5, server: a, port: 1}}]\n{}",
                               site.url(), rest));
    };
    write("L1",
          "rule-providers: {list: {type: http, behavior: classical, url: 'http://127.0.0.1:1/list'}}\n"
          "rules: ['RULE-SET,list,a']");
    write("L2", "rules: ['GEOSITE,cn,a']");
    start();
    auto const config = [&] { return program->call("get_runtime_config"); };
    // The running core now has a list that asks for data which aren't there, so it has looked into
    // them and found nothing.
    home.write("core/" + config()["rule-providers"]["list"]["path"].text()->str(), "payload: ['GEOSITE,cn']");
    auto const core = only_core();
    program->call("patch_profiles_config", {{"profiles", Mapping{{"current", "L2"}}}});
    // The switch alone is no reason for a new core. This makes sure that the replacement below
    // comes from the data.
    EXPECT_EQ(only_core(), core);

    site.answer({{.body = some_lists()}});
    program->call("enhance_profiles");
    EXPECT_TRUE(is_replaced(core));
    EXPECT_EQ(config()["rules"], Value(List::of("GEOSITE,cn,a")));
    program->end();  // the stand-in doesn't report the profile's "geox-url"
}

TEST_F(CoreLife, AListThatComesToNeedGeoDataWhileTheseAreOnTheirWayIsLeftOutUntilTheyAreThere) {
    WebServer site({.body = some_lists()});
    site.hold(true);
    home.write("profiles/L1.yaml", fmt::format(R"(
geox-url: {{geosite: '{}'}}
proxies: [{{name: a, type: socks5, server: a, port: 1}}]
rule-providers: {{list: {{type: http, behavior: classical, url: 'http://127.0.0.1:1/list'}}}}
rules: ['GEOSITE,cn,DIRECT', 'RULE-SET,list,a', 'MATCH,DIRECT']
)",
                                               site.url()));
    home.plan_core("{connections: 1}");  // directly, by a rule about its name
    start();
    // The download has begun and is held by the site. The list changes in this gap, when the data
    // are neither there nor given up.
    site.requests(1);
    auto const config = [&] { return program->call("get_runtime_config"); };
    home.write("core/" + config()["rule-providers"]["list"]["path"].text()->str(), "payload: ['GEOSITE,cn']");
    program->pass(15s);
    EXPECT_TRUE(eventually([&] { return !write_json(config()["rules"]).contains("RULE-SET"); }));
    EXPECT_TRUE(eventually([&] {
        // A DELETE is the request by which the program closes a connection in the core. One that
        // was let out directly may have been judged by the list without its data.
        return std::ranges::any_of(core_journal(home.path(), "request"),
                                   [](Value const& request) { return request["method"] == Value("DELETE"); });
    })) << "that connection may have met the list";
    auto const core = only_core();
    site.hold(false);
    EXPECT_TRUE(eventually([&] { return write_json(config()["rules"]).contains("RULE-SET"); }));
    // The list returns together with the data, in a new core, as the old one has already read the
    // list without them.
    EXPECT_TRUE(is_replaced(core));
    program->end();  // the stand-in doesn't report the profile's "geox-url"
}

TEST_F(CoreLife, GeoDataThatLackAListAreRenewedByTheUsersOrder) {
    auto const china = some_lists();
    WebServer site({.body = china}), countries({.body = some_database()});
    home.write("profiles/L1.yaml", fmt::format("{{geox-url: {{geosite: '{}', mmdb: '{}'}}, rules: "
                                               "['GEOSITE,new,DIRECT', 'GEOIP,cn,DIRECT', 'MATCH,REJECT']}}",
                                               site.url(), countries.url()));
    home.write("geo-data/shared/geoip.metadb", some_database());
    start();
    auto const rules = [&] { return program->call("get_runtime_config")["rules"]; };
    auto const fault = [&] { return program->call("get_runtime_state")["missingGeoData"]["fault"]; };
    // The data are valid, but lack the list that the first rule names. The core's refusal is kept
    // as the reason, and only this rule is left out: the one about countries stays.
    EXPECT_TRUE(eventually([&] { return fault()["kind"] == Value("coreRejected"); }));
    EXPECT_THAT(write_json(rules()),
                AllOf(Not(HasSubstr("GEOSITE")), EndsWith(R"("GEOIP,cn,DIRECT","MATCH,REJECT"])")));
    // The site still serves the same content, so the order succeeds and says that nothing has
    // changed.
    EXPECT_EQ(program->call("update_geo_data"), Value(false));

    auto const failure = [&] { return write_json(program->call_in_vain("update_geo_data")); };
    // One file now has the list and the other is no data at all. The order fails for the second,
    // and the first is used nevertheless.
    site.answer({{.body = china + "\n\5\n\3NEW"}});
    countries.answer({{.body = "<html>"}});
    EXPECT_THAT(failure(), HasSubstr("geoip.metadb: what came"));
    auto const all = Value(List::of("GEOSITE,new,DIRECT", "GEOIP,cn,DIRECT", "MATCH,REJECT"));
    EXPECT_EQ(rules(), all) << "what has come is used all the same";
    // The file has grown once more, so the answer is true this time, though the rules don't need
    // the addition.
    site.answer({{.body = china + "\n\5\n\3NEW\n\5\n\3TOO"}});
    countries.answer({{.body = some_database()}});
    EXPECT_EQ(program->call("update_geo_data"), Value(true));

    site.answer({{.body = "<html>"}});
    EXPECT_THAT(failure(), HasSubstr("GeoSite.dat: what came"));
    // The restart shows that the damaged download hasn't replaced the good file on the disk
    // either.
    program->call("restart_core");
    EXPECT_EQ(rules(), all) << "damaged data are never used";
    program->end();  // the stand-in doesn't report the profile's "geox-url"
}

// The core has read the empty ones by now, and would keep that through a reload.
TEST_F(CoreLife, GeoDataThatTheUserPutsThereCostARestart) {
    home.write("profiles/L1.yaml", "{geox-url: {geosite: ''}, rules: ['GEOSITE,cn,DIRECT', 'MATCH,REJECT']}");
    start();
    auto const core = only_core();
    home.write("geo-data/shared/GeoSite.dat", some_lists());
    // The change itself has nothing to do with the data. It just makes the program build its
    // configuration again and find the new file.
    program->call("patch_brask_config", {{"payload", Mapping{{"unified-delay", false}}}});
    EXPECT_NE(only_core(), core);
    EXPECT_EQ(program->call("get_runtime_config")["rules"],
              Value(List::of("GEOSITE,cn,DIRECT", "MATCH,REJECT")));
}

TEST_F(CoreLife, AMistakeInARuleCostsTheNewTextAndNotWhatNeedsGeoData) {
    home.write("geo-data/shared/GeoSite.dat", some_lists());
    home.write("profiles/L1.yaml", "rules: ['GEOSITE,cn,DIRECT', 'MATCH,REJECT']");
    start();
    auto const rules = [&] { return program->call("get_runtime_config")["rules"]; };
    auto const before = rules();
    EXPECT_EQ(before, Value(List::of("GEOSITE,cn,DIRECT", "MATCH,REJECT")));
    // The rule refers to a target that doesn't exist. The mistake must not be taken for missing
    // data, which would leave the rule out and accept the rest.
    home.write("profiles/L1.yaml", "rules: ['GEOSITE,cn,gone', 'MATCH,REJECT']");
    EXPECT_EQ(program->call("enhance_profiles")["status"], Value("invalid"));
    EXPECT_EQ(rules(), before);
    // A later change builds the configuration again. It has to start from the last accepted text
    // and not from the one with the mistake.
    program->call("patch_brask_config", {{"payload", Mapping{{"unified-delay", false}}}});
    EXPECT_EQ(rules(), before);
}

TEST_F(CoreLife, DoesWithoutGeoDataThatLackTheListsOfARuleAndOfARuleSet) {
    home.write("geo-data/shared/GeoSite.dat", some_lists());
    home.write("profiles/L1.yaml",
               "geox-url: {geosite: ''}\n"
               "rule-providers: {s: {type: inline, behavior: classical, payload: ['GEOSITE,newer']}}\n"
               "rules: ['GEOSITE,new,DIRECT', 'RULE-SET,s,DIRECT', 'MATCH,REJECT']");
    start();
    EXPECT_EQ(state()["profileProblem"], Value());
    // One rule names a list that is missing, and the other a rule set whose content does. Both
    // must go, and the profile remains usable.
    EXPECT_EQ(program->call("get_runtime_config")["rules"], Value(List::of("MATCH,REJECT")));
}

TEST_F(CoreLife, SharedGeoDataGiveWayToThoseOfTheProfilesOwnAddress) {
    // Only the profile's own site has the list that the rule needs. The shared file is valid, too,
    // and serves until the other one has come.
    WebServer site({.body = some_lists() + "\n\5\n\3OWN"});
    home.write("geo-data/shared/GeoSite.dat", some_lists());
    home.write("profiles/L1.yaml", fmt::format("{{geox-url: {{geosite: '{}'}}, rules: ['GEOSITE,own,DIRECT', "
                                               "'MATCH,REJECT']}}",
                                               site.url()));
    start();
    EXPECT_TRUE(eventually([&] {
        return program->call("get_runtime_config")["rules"] ==
               Value(List::of("GEOSITE,own,DIRECT", "MATCH,REJECT"));
    }));
    // Other profiles use the shared file, so the profile's own data must not be written over it.
    EXPECT_EQ(home.read("geo-data/shared/GeoSite.dat"), some_lists());
    program->end();  // the stand-in doesn't report the profile's "geox-url"
}

TEST_F(CoreLife, GeoDataThatAreTheSameAsTheSharedOnesAreDownloadedOnce) {
    WebServer site({.body = some_lists()});
    home.write("geo-data/shared/GeoSite.dat", some_lists());
    home.write("profiles/L1.yaml",
               fmt::format("{{geox-url: {{geosite: '{}'}}, rules: ['GEOSITE,new,DIRECT']}}", site.url()));
    start();
    EXPECT_TRUE(eventually([&] {
        return program->call("get_runtime_state")["missingGeoData"]["fault"]["kind"] == Value("coreRejected");
    })) << "the core misses a list there";
    // The download brought the same content as the shared file, and the list is still missing.
    // Trying again would bring nothing new, so one request must be all.
    EXPECT_EQ(site.requests().size(), 1u);
    program->end();  // the stand-in doesn't report the profile's "geox-url"
}

TEST_F(CoreLife, GeoDataWithoutTheListOfChinaAreDownloadedOnceAndUsed) {
    // The data are good except that a common list is replaced by another. They must be judged by
    // whether they can be read, not by whether this one list is in them.
    WebServer site({.body = replace_all(some_lists(), "CN", "IR")});
    home.write("profiles/L1.yaml", fmt::format("{{geox-url: {{geosite: '{}'}}, rules: ['GEOSITE,ir,DIRECT', "
                                               "'GEOSITE,cn,DIRECT', 'MATCH,REJECT']}}",
                                               site.url()));
    start();
    EXPECT_TRUE(eventually([&] {
        return program->call("get_runtime_state")["missingGeoData"]["fault"]["kind"] == Value("coreRejected");
    })) << "a rule names that list";
    EXPECT_EQ(program->call("get_runtime_config")["rules"],
              Value(List::of("GEOSITE,ir,DIRECT", "MATCH,REJECT")));
    EXPECT_EQ(site.requests().size(), 1u);
    program->end();  // the stand-in doesn't report the profile's "geox-url"
}

TEST_F(CoreLife, ADashboardFromASilentSiteHoldsUpNoChange) {
    WebServer site({.body = "the dashboard"});
    // The site takes the request and doesn't answer, so the download of the dashboard is still
    // going on when the change comes.
    site.hold(true);
    home.write("profiles/L1.yaml", fmt::format("{{external-ui: ui, external-ui-name: board, external-ui-url: "
                                               "'{}', rules: ['MATCH,DIRECT']}}",
                                               site.url()));
    home.write("tolmo.yaml", "enable_external_controller: true");
    start();
    auto const core = only_core();
    site.requests(1);
    program->call("patch_brask_config", {{"payload", Mapping{{"unified-delay", true}}}});
    // The change has been applied without waiting for the site and without a new core, which would
    // have broken off the download.
    EXPECT_EQ(only_core(), core);
    site.hold(false);
    auto const folder = home / "core" / program->call("get_runtime_config")["external-ui"].text()->str();
    EXPECT_TRUE(
        eventually([&] { return read_text(folder / "board/index.html").value_or("") == "the dashboard"; }));
}

// While the core has no device, all traffic leaves directly.
TEST_F(CoreLifeWithTun, ATunDeviceThatGoesWhileTheCoreHangsIsMissedOnceItAnswers) {
    start();
    ASSERT_TRUE(eventually([&] { return state()["tunActive"] == Value(true); }));
    auto const core = only_core();
    kill(core, SIGSTOP);
    sh("/", "ip link set Meta down");
    // Ten rounds move the clock by 50 seconds in all. The core can't be asked meanwhile, and a
    // missing device alone isn't taken as proof that it has to go.
    for (int i = 0; i < 10; ++i) {  // past several looks
        std::this_thread::sleep_for(100ms);
        program->pass(5s);
    }
    EXPECT_EQ(only_core(), core);
    kill(core, SIGCONT);
    program->pass(5s);
    // Once the core answers again, the loss of its device is noticed, and a new core brings the
    // next one.
    EXPECT_TRUE(eventually([&] { return state()["tunActive"] == Value(true) && only_core() != core; }));
}

TEST_F(CoreLife, OneThatHangsIsReplacedThoughNobodyChangesAnything) {
    start();
    auto const starts = core_journal(home.path(), "start").size();
    auto const core = only_core();
    kill(core, SIGSTOP);
    // The clock moves on by ten seconds with each look, so the silence soon counts as a hang.
    // Signal 0 does nothing but tell whether the process still exists.
    EXPECT_TRUE(eventually([&] {
        program->pass(10s);
        std::this_thread::sleep_for(300ms);  // a killed process needs some real time to end
        return kill(core, 0) != 0;
    }));
    // Killing the old core isn't enough, there must be a new one as well. Its start shows in the
    // journal.
    EXPECT_TRUE(eventually([&] { return core_journal(home.path(), "start").size() > starts; }));
}

TEST_F(CoreLife, TunCountsAsOffUntilTheCoreHasItsNextDevice) {
    NEEDS_OWN_MACHINE;
    // The reload takes a while, so that the time without a device is long enough to be seen in an
    // event.
    home.plan_core("answers: [{request: PUT /configs, after: 1000}]");
    home.write("tolmo.yaml", "enable_tun_mode: true");
    // The order counts for the last check in the loop. The journal covers both runs: after
    // "gvisor" there must be 0 reloads in it, as that core is replaced, and after "system" 1.
    for (std::string_view const stack : {"gvisor", "system"}) {
        home.write("config.yaml", fmt::format("tun: {{stack: {}}}", stack));
        start();
        expect_last_event_is_the_state();
        // The events of the start are dropped, so that one without an active TUN can only come
        // from the change.
        program->discard_events();
        auto const change = program->begin(
            {{"cmd", "patch_brask_config"}, {"args", Mapping{{"payload", Mapping{{"ipv6", false}}}}}});
        EXPECT_TRUE(eventually([&] {
            return std::ranges::count(run_state_events(), Value(false),
                                      [](Value const& event) { return event["tunActive"]; }) > 0;
        })) << stack;
        EXPECT_TRUE(program->wait_for_answer(change).mapping()->contains("ok")) << stack;
        EXPECT_EQ(state()["tunActive"], Value(true)) << stack;
        EXPECT_EQ(reloads(), stack == "system") << "the device of gVisor would stay busy";
    }
    for (bool const on : {false, true})
        program->call("patch_tolmo_config", {{"payload", Mapping{{"enable_tun_mode", on}}}});
    EXPECT_EQ(state()["tunActive"], Value(true));
}

TEST_F(CoreLifeWithTun, ATunDeviceThatOthersTakeAwayIsNoticedAndReplaced) {
    home.write("config.yaml", "tun: {device: tolmo0}");
    start();
    // The two ways differ in what is left: after the first there is no device, after the second
    // one that is down. Neither may pass for a working tunnel.
    for (auto const* taken : {"ip link delete tolmo0", "ip link set tolmo0 down"}) {
        auto const core = only_core();
        ASSERT_EQ(state()["tunActive"], Value(true));
        program->discard_events();
        sh("/", taken);
        EXPECT_EQ(program->wait_for_event("tolmo://run-state-changed")["tunActive"], Value(false));
        EXPECT_TRUE(eventually([&] { return state()["tunActive"] == Value(true); }));
        EXPECT_TRUE(is_network_interface_up("tolmo0"));
        EXPECT_NE(only_core(), core);
    }
}

// A restart of systemd-networkd deletes all rules that it doesn't know. Each new core cuts all connections, so a program
// that goes on deleting them can't have it restarted for ever.
TEST_F(CoreLifeWithTun, TunRulesAndRoutesThatOthersDeleteAreNoticedAndComeBackTwiceAMinute) {
    start();
    auto const expect_loss = [&](std::string const& command) {
        ASSERT_EQ(state()["tunActive"], Value(true));
        program->discard_events();
        sh("/", command);
        EXPECT_EQ(program->wait_for_event("tolmo://run-state-changed")["tunActive"], Value(false));
    };
    // Taking the device down and up again leaves it in place and running, but the system has
    // dropped its routes. So the rules and routes must be watched as well as the device.
    for (auto const* command :
         {"ip -4 rule delete table 2022", "ip link set Meta down && ip link set Meta up"}) {
        auto const core = only_core();
        expect_loss(command);
        EXPECT_TRUE(eventually([&] { return state()["tunActive"] == Value(true); })) << command;
        EXPECT_NE(only_core(), core) << command;
    }
    auto const core = only_core();
    // This is the third loss in a short time, after two that have each cost a core. TUN mode is
    // shown as off, and the core stays.
    expect_loss("ip -6 route delete default table 2022");
    // Only real waiting can show that no new core is coming.
    std::this_thread::sleep_for(5s);
    EXPECT_EQ(only_core(), core);
    EXPECT_EQ(state()["tunActive"], Value(false));
    sh("/", "ip -6 route add default dev Meta table 2022");
    EXPECT_TRUE(eventually([&] { return state()["tunActive"] == Value(true); })) << "it came back by itself";
}

// No new core could help, and the traffic is the core's again once the VPN ends.
TEST_F(CoreLifeWithTun, TunModeShowsAsOffWhileAVpnHasTheTraffic) {
    start();
    auto const core = only_core();
    ASSERT_EQ(state()["tunActive"], Value(true));
    // The rule leads all traffic to a table whose default route is the VPN's device. The core's
    // own device and rules stay as they are, so this is a matter of who comes first.
    sh("/",
       "ip link add vpn0 type veth && ip link set vpn0 up && ip route add default dev vpn0 table 52 && "
       "ip rule add priority 5270 lookup 52");
    EXPECT_TRUE(eventually([&] { return state()["tunActive"] == Value(false); }));
    // The user is told only if there is no window to show it and if the state lasts, hence the
    // closed window and the five seconds that pass.
    program->shell("close-window", {{"window", "main"}});
    program->shell("pass", {{"seconds", 5}});
    EXPECT_THAT(write_json(program->wait_for_act("notification")), HasSubstr("no longer goes through"));
    program->shell("tray-click");
    sh("/", "ip rule delete priority 5270 && ip link delete vpn0");
    EXPECT_TRUE(eventually([&] { return state()["tunActive"] == Value(true); }));
    EXPECT_EQ(only_core(), core);
}

// For a longer run, best with the tsan preset, set STRESS_SECONDS. A data race changes the exit code.
TEST_F(CoreLife, BearsRestartsChangesAndKillsAtOnce) {
    auto const* seconds = getenv("STRESS_SECONDS");
    auto const end = Clock::now() + std::chrono::seconds(seconds ? std::stoi(seconds) : 3);
    home.write("tolmo.yaml",
               "{enable_system_proxy: true, enable_proxy_guard: true, proxy_guard_duration: 1}");
    launch();

    std::atomic<bool> several_ran = false;
    std::atomic<int> kills = 0;
    // The killer looks every ten milliseconds whether two cores run at once and kills one in about
    // 25 of those looks, so cores die at any point of the changes.
    std::jthread killer([&](std::stop_token const& stop) {
        for (std::minstd_rand random; !stop.stop_requested(); std::this_thread::sleep_for(10ms)) {
            if (several_cores_run()) several_ran = true;
            auto const cores = running_core_pids();
            if (!cores.empty() && random() % 25 == 0) kills += kill(cores.front(), SIGKILL) == 0;
        }
    });

    std::map<std::string, int> admitted;
    // The generator starts from its default seed, so the calls come in the same order in each run
    // and only their timing differs.
    std::minstd_rand random;
    for (int round = 0; Clock::now() < end; ++round) {
        // The rounds alternate between two values for each setting, so each call is a real change
        // and not a repetition.
        bool const odd = round % 2;
        std::vector<std::pair<std::string, Mapping>> calls{
            {"restart_core", {}},
            {"patch_profiles_config", {{"profiles", Mapping{{"current", odd ? "L1" : "L2"}}}}},
            {"patch_brask_config", {{"payload", Mapping{{"ipv6", odd}}}}},
            {"patch_tolmo_config", {{"payload", Mapping{{"tolmo_socks_enabled", odd}}}}},
            {"patch_tolmo_config", {{"payload", Mapping{{"enable_system_proxy", odd}}}}},
            {"change_brask_core", {{"braskCore", odd ? "tolmo-mihomo" : "tolmo-mihomo-alpha"}}},
            {"save_proxy_ports", ports(7910 + odd)},
            {"get_brask_logs", {}},
        };
        std::ranges::shuffle(calls, random);
        std::map<std::uint64_t, std::string> begun;
        // The calls are begun with short pauses and without waiting for an answer, so they overlap
        // in ever different ways.
        for (auto const& [command, arguments] : calls) {
            begun[program->begin({{"cmd", command}, {"args", arguments}})] = command;
            std::this_thread::sleep_for(random() % 20 * 1ms);
        }
        for (auto const& [id, command] : begun) {
            auto const answer = write_json(program->wait_for_answer(id));
            // Being refused because another change is running is allowed and isn't counted. The
            // numbers go into the test's record, where one can see whether a run has really
            // exercised a command.
            admitted[command] += !answer.contains("is already running") && !answer.contains("\"busy\"");
        }
    }
    // Assigning an empty thread asks the old one to stop and joins it. It has to be gone before
    // the final checks, or it would go on killing the core that they look at.
    killer = {};
    RecordProperty("kills", kills.load());
    for (auto const& [command, count] : admitted) RecordProperty(command, count);

    program->shell("started");
    // The calls from here on run undisturbed and must succeed. They bring the program to a known
    // state whatever the rounds have left.
    program->call("patch_brask_config", {{"payload", Mapping{{"mode", "rule"}}}});
    program->call("restart_core");
    program->call("patch_tolmo_config", {{"payload", Mapping{{"enable_system_proxy", true}}}});
    EXPECT_FALSE(several_ran);
    EXPECT_EQ(running_cores().size(), 1);
    expect_last_event_is_the_state();
    // Files, core and desktop agree.
    auto const port = *home.document("config.yaml")["mixed-port"].integer<int>();
    EXPECT_TRUE(listens_on(port));
    EXPECT_EQ(desktop.get("http port"), std::to_string(port));
    EXPECT_EQ(program->end(), 0);
    EXPECT_EQ(desktop.get("mode"), "'none'");
    EXPECT_THAT(running_cores(), IsEmpty());
}

}  // namespace
}  // namespace tolmo
