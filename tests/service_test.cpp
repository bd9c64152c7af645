// The program with the real service, installer and uninstaller, on the tests' own machine.
#include <ranges>

#include <gmock/gmock.h>

#include "base/hex.h"
#include "brask-tolmo-service-ipc/execution.h"
#include "brask-tolmo-service-ipc/installer.h"
#include "data/json.h"
#include "platform/core_command.h"
#include "platform/digest.h"
#include "platform/processes.h"
#include "tests/agreement.h"
#include "tests/program_home.h"
#include "tests/running_core.h"
#include "tests/support/core_processes.h"
#include "tests/support/eventually.h"
#include "tests/support/file_facts.h"
#include "tests/support/geo_data.h"
#include "tests/support/own_machine.h"
#include "tests/support/scripted_service.h"
#include "tests/support/test_desktop.h"

namespace tolmo {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using namespace testing;

// The two uids that the program runs under in these tests. SetUp finds out with a chown whether
// the second one can be used on this machine.
constexpr uid_t root = 0, ordinary = 1000;
// The tests' own /run, which no other process of the machine can see.
fs::path const programs = "/run/programs";

// The stream is a temporary, so the file is closed and complete before its mode is set. That
// matters for scripts that are run right afterwards. The mode replaces the bits that the umask
// left, and older content is cut off.
void write(fs::path const& file, std::string_view text, int mode = 0644) {
    std::ofstream(file) << text;
    permissions(file, fs::perms(mode));
}

// Throws unless exactly one core runs. So a test that merely asks for the pid also checks that no
// second core is left over from a handover and that the old one hasn't gone without a successor.
pid_t the_core() {
    auto const cores = running_core_pids();
    if (cores.size() != 1) throw std::runtime_error(fmt::format("{} cores run", cores.size()));
    return cores.front();
}

// Throws instead of handing out 0, which is what the query reports when no service runs. The tests
// pass the result to kill, where pid 0 would signal the whole process group of the tests.
pid_t the_service() {
    auto const pid = query_service_process()->pid;
    if (pid <= 0) throw std::runtime_error("the service doesn't run");
    return pid;
}

// Runs the program from a private folder of copied binaries against a service that is really
// installed. SetUp lays out the binaries, a prompt script and the data folder. A test then writes
// its settings, calls install and launch, or launch_in_service_mode for both, and talks to the
// program through call, state and log. TearDown first compares program, core and desktop while the
// program still lives, then ends it and uninstalls the service. Settings and profiles have to be
// written before the launch that should read them, and the home changes hands just before the
// program starts.
class ServiceMode : public Test {
protected:
    void SetUp() override {
        // Has to come first, since what follows writes below /run and the tests install a service
        // as root.
        NEEDS_OWN_MACHINE;
        create_directory(programs);
        // Set explicitly, whatever the umask is, because the ordinary user must be able to enter
        // the folder and run what is in it.
        permissions(programs, fs::perms(0755));
        for (std::string_view name : {service_program,
                                      service_installer_program,
                                      service_uninstaller_program,
                                      service_cores[0],
                                      service_cores[1],
                                      {"brask-tolmo-driver"},
                                      {"brask-tolmo-gio"},
                                      {"brask-tolmo-proxy-cleanup"},
                                      {"brask-tolmo-script"}}) {
            // Copies, because tests append to these binaries, rename them and remove them. Without
            // further options copy_file fails if the target exists, so the folder must be gone
            // again before the next test, which TearDown sees to.
            copy_file(*sibling_program(name), programs / name);
            permissions(programs / name, fs::perms(0755));
        }
        // A password prompt that is answered at once, by a pkexec that refuses unknown shells as the real one does.
        copy_file("/usr/bin/setpriv", programs / "become");
        // The leading 4 is the setuid bit. The copy belongs to root, so an ordinary user who runs
        // it gets the right to change to uid 0, which the prompt script needs.
        permissions(programs / "become", fs::perms(04755));
        // options() gives the program a SHELL from a Nix profile. Unless /etc/shells lists that
        // path, the program has to hand pkexec a different one, or the script ends with 127. The
        // id is taken before the change of user, so PKEXEC_UID names the one who asked and not
        // root.
        set_prompt(R"(grep -qx "$SHELL" /etc/shells || exit 127
                      PKEXEC_UID=$(id -u) exec become --reuid 0 --regid 0 --clear-groups "$@")");
        for (auto const* folder : {"run", "core"}) create_directory(home.path() / folder);
        // The default for tests that write no tolmo.yaml of their own. A test that does write one
        // replaces it whole, so it must name the system proxy again if it wants it on.
        home.write("tolmo.yaml", "enable_system_proxy: true");
        // In a user namespace that doesn't map uid 1000 the chown fails, and the test is skipped.
        // This changes just the folder itself; what lies in it follows in give_home_to_user.
        if (user != root && chown(home.path().c_str(), user, user) != 0)
            GTEST_SKIP() << "there is no second user";
    }

    void TearDown() override {
        // GoogleTest runs TearDown also after a SetUp that has skipped, and then the uninstaller
        // must not touch the machine.
        if (!has_own_machine()) return;
        // Some tests end with a frozen service. It has to run again before the program quits and
        // the uninstaller starts, as both may have to deal with it. The check for a positive pid
        // keeps kill from signalling the tests' own process group.
        if (auto const service = query_service_process()->pid; service > 0) kill(service, SIGCONT);
        if (program && program->pid() && !ends_with_a_fault) expect_agreement(*program);
        program.reset();
        // Must end with 0 also where the test has installed nothing or has already removed the
        // service.
        EXPECT_EQ(run_program({.path = programs / service_uninstaller_program}, Wait(5min))->code, 0);
        EXPECT_THAT(running_core_pids(), IsEmpty());
        remove_all(programs);
    }

    // Replaces the pkexec that comes first in the program's PATH. It can be changed while the
    // program runs and then counts for the next prompt. The script gets the command that should
    // run as root in "$@", and its exit code is what the program sees as the outcome.
    static void set_prompt(std::string_view script) {
        write(programs / "pkexec", fmt::format("#!/bin/sh\n{}\n", script), 0755);
    }

    // The tests write as root, but the program must be able to change these files as its user. The
    // iterator doesn't visit the top folder, which SetUp has already handed over, and lchown
    // changes a link itself instead of its target. A failed assertion leaves this function but not
    // the test that called it.
    void give_home_to_user() {
        for (auto const& entry : fs::recursive_directory_iterator(home.path()))
            ASSERT_EQ(lchown(entry.path().c_str(), user, user), 0);
    }
    // The private folder stands first in PATH, so the scripted pkexec is found before the
    // system's. For an ordinary user the driver becomes the argument of setpriv, which also drops
    // root's supplementary groups. For root the driver is the command itself.
    DriverOptions options() const {
        DriverOptions options{
            .environment = {{"PATH", fmt::format("{}:{}", programs.native(), getenv("PATH"))},
                            {"SHELL", "/home/user/.nix-profile/bin/zsh"},
                            {"BRASK_TOLMO_LOG", "debug"}}};
        auto const id = std::to_string(user);
        if (user != root)
            options.command = {"/usr/bin/setpriv", "--reuid", id, "--regid", id, "--clear-groups"};
        options.command.push_back(programs / "brask-tolmo-driver");
        return options;
    }
    // As systemd does after a crash.
    void start_service_again() const {
        // Starts the installed copy from the state folder, not the one in the programs folder,
        // which a test may have altered. The journal's path is passed again because install() gave
        // it to the installer's environment, which this process doesn't inherit.
        ASSERT_TRUE(start_outliving({.path = service_state_folder() / service_program,
                                     .environment = {{"TOLMO_CORE_JOURNAL", home.path() / "core/journal"}}},
                                    Descriptor(open("/dev/null", O_WRONLY))));
    }
    // The old program must be gone before the files change hands and a second one opens the same
    // home. The last step waits until the start is done. Tests that want to act during the start
    // emplace the program themselves instead.
    void launch() {
        program.reset();
        give_home_to_user();
        program.emplace(home.path(), options());
        program->shell("started");
    }
    // Calls the installer directly as root, without the prompt, and names the user in PKEXEC_UID
    // as pkexec would. The paths of the core's plan and journal go in here, so a plan may still be
    // written after the installation. The service runs when this returns, and several tests freeze
    // it right away.
    void install() {
        ASSERT_EQ(run_program({.path = programs / service_installer_program,
                               .arguments = {"--prepare-install", "--prompt", "", "--core", "tolmo-mihomo",
                                             programs / "tolmo-mihomo"},
                               .environment = {{"PKEXEC_UID", std::to_string(user)},
                                               {"TOLMO_CORE_PLAN", home.path() / "core/plan.yaml"},
                                               {"TOLMO_CORE_JOURNAL", home.path() / "core/journal"}}},
                              Wait(5min))
                      ->code,
                  0);
    }
    // Throws rather than records a failure, as nothing that such a test checks afterwards would
    // mean anything without the service.
    void launch_in_service_mode() {
        install();
        launch();
        if (state() != "Service ready") throw std::runtime_error("not in service mode: " + state());
    }

    // For commands that should succeed. Tests that expect a refusal use call_in_vain and get the
    // error, and those that can't know use ask, whose answer holds either "ok" or "err".
    Value call(std::string_view command, Mapping arguments = {}) {
        return program->call(command, std::move(arguments));
    }
    // Joins who runs the core and how the service is doing, which change independently. "Sidecar
    // ready", for example, means that the service is installed and answers while the core is still
    // the program's own child.
    std::string state() {
        auto const view = call("get_runtime_state");
        return fmt::format("{} {}", *view["mode"].text(), *view["service"].text());
    }
    std::string log() const { return content(home / "logs/latest.log"); }
    // Polls, as the program writes its log in the background and a line may reach the file after
    // the command has been answered.
    bool logs(std::string_view text) const {
        return eventually([&] { return log().contains(text); });
    }
    // Splitting gives one piece more than there are matches: "a X b X c" split at X has three
    // pieces, so the text occurs twice.
    std::ptrdiff_t times_logged(std::string_view text) const {
        return std::ranges::distance(std::views::split(log(), text)) - 1;
    }
    // The inner quotes belong to the value, since gsettings prints strings in quotes.
    bool is_proxy_on() const { return TestDesktop(home.path()).get("mode") == "'manual'"; }
    // The service keeps a folder for each uid, so for uid 1000 this ends in home/1000/core. It is
    // the service's counterpart to the "core" folder in the user's home.
    fs::path core_home() const { return service_state_folder() / "home" / std::to_string(user) / "core"; }

    // Moves the program's clock in steps that leave a request the time to be answered.
    bool comes_in_time(std::function<bool()> const& holds) {
        // Up to 40 steps of 4 seconds cover 160 seconds of the program's clock. After each step
        // the condition is polled every 20 ms for 1.2 seconds of real time, so that answers from
        // the real service and core can arrive. The clock moves once even if the condition already
        // holds, so use eventually where no timer is involved.
        for (int step = 0; step < 40; ++step) {
            program->pass(4s);
            for (Wait const pause(1200ms); sleep_for(20ms, pause);)
                if (holds()) return true;
        }
        return false;
    }

    // Has its final value before SetUp, which decides by it whether to give the home away. That is
    // why the derived fixtures set it in their constructors.
    uid_t user = root;
    ServiceFolders const folders;
    ProgramHome const home;
    // Optional, so that a test can end one program and start the next on the same home. It is
    // declared after the home and therefore destroyed before the folder goes.
    std::optional<DrivenProgram> program;
    bool ends_with_a_fault = false;  // in which the desktop, the core and the program needn't agree
};

class ServiceModeOfAUser : public ServiceMode {
protected:
    ServiceModeOfAUser() { user = ordinary; }
};

// For behaviour that should be the same whether the program runs as root or not. Where it does
// differ, the tests compare the parameter, as in the one with TUN on.
class ServiceModeOfAnyone : public ServiceMode, public WithParamInterface<uid_t> {
protected:
    ServiceModeOfAnyone() { user = GetParam(); }
};
// The parameter itself ends the test's name, so the runs are told apart as /0 for root and /1000
// for the ordinary user.
INSTANTIATE_TEST_SUITE_P(As, ServiceModeOfAnyone, Values(root, ordinary), PrintToStringParamName());

// What install, reinstall and repair answer when the service is in place for the selected core. If
// the installer rejects that core, the status is "sidecar" and a reason comes with it.
Value const installed = Mapping{{"status", "installed"}};

TEST_P(ServiceModeOfAnyone, GoesFromTheSidecarToTheServiceAndBack) {
    launch();
    EXPECT_EQ(state(), "Sidecar notInstalled");
    auto const sidecar = the_core();
    // Installing makes the service ready but leaves the running sidecar alone, as its unchanged
    // pid shows. The restart further down is what hands the core over.
    EXPECT_EQ(call("install_service"), installed);
    EXPECT_EQ(state(), "Sidecar ready");
    EXPECT_EQ(the_core(), sidecar);

    call("restart_core");
    EXPECT_EQ(state(), "Service ready");
    EXPECT_NE(the_core(), sidecar);
    // The service runs as root, but its core must run as the user who asked. The first number
    // after "Uid:" is the real uid, and the closing tab keeps 1000 from matching 10000.
    EXPECT_THAT(content(fmt::format("/proc/{}/status", the_core())),
                HasSubstr(fmt::format("Uid:\t{}\t", user)));
    EXPECT_TRUE(is_proxy_on());
    EXPECT_EQ(call("plugin:mihomo|get_version")["meta"], true);
    EXPECT_TRUE(eventually([&] { return write_json(call("get_brask_logs")).contains("listening at"); }));
    program->shell("tray-click", {{"item", "tray_core_log"}});
    EXPECT_THAT(content(program->wait_for_act("open")["target"].text()->str()), HasSubstr("listening at"));
    EXPECT_THAT(home.read("logs/service/service_latest.log"), HasSubstr("listening at"));
    // Going on with a sidecar is refused as long as the service does its work.
    EXPECT_EQ(program->call_in_vain("continue_with_sidecar")["code"], "SERVICE_SIDECAR_FAILED");

    // Installing again over a working service is harmless to the core and the proxy. Reinstall and
    // repair replace the service, which ends its core. Then the proxy goes off and a startup error
    // is kept until the restart brings the core back.
    for (auto const* command : {"reinstall_service", "repair_service", "install_service"}) {
        EXPECT_EQ(call(command), installed);
        // Compares the text. Two plain char pointers would be compared by address.
        bool const keeps_core = command == std::string_view("install_service");
        EXPECT_EQ(state(), keeps_core ? "Service ready" : "NotRunning ready");
        EXPECT_EQ(is_proxy_on(), keeps_core);
        EXPECT_EQ(call("get_core_startup_error").is_null(), keeps_core);
        call("restart_core");
        EXPECT_EQ(state(), "Service ready");
    }

    call("uninstall_service");
    // Unlike a reinstall, an uninstall brings a core back without a restart_core, as a sidecar
    // with the proxy on, and it leaves neither of the service's folders behind.
    EXPECT_EQ(state(), "Sidecar notInstalled");
    EXPECT_THAT(running_core_pids(), SizeIs(1));
    EXPECT_TRUE(is_proxy_on());
    EXPECT_TRUE(is_missing(service_state_folder()));
    EXPECT_TRUE(is_missing(service_runtime_folder()));
}

TEST_P(ServiceModeOfAnyone, GetsASidecarAfterAnUninstallWithTunOn) {
    home.write("tolmo.yaml", "enable_tun_mode: true");
    launch_in_service_mode();
    call("uninstall_service");
    call("restart_core");
    EXPECT_EQ(state(), "Sidecar notInstalled");
    // A sidecar has the rights of its user. For root TUN mode therefore stays on, while for uid
    // 1000 the setting must have been switched off, or the sidecar could not do what the settings
    // say.
    EXPECT_EQ(call("get_tolmo_config")["enable_tun_mode"], user == root);
}

TEST_F(ServiceModeOfAUser, DoesNotWaitForAServiceThatAnotherProgramHasRemoved) {
    home.write("tolmo.yaml", "{enable_tun_mode: true, enable_system_proxy: true}");
    launch_in_service_mode();
    // The uninstaller runs behind the program's back, so the program has to notice by itself that
    // the service is gone and not merely late.
    ASSERT_EQ(run_program({.path = programs / service_uninstaller_program}, Wait(5min))->code, 0);
    auto const removed = Clock::now();
    EXPECT_TRUE(eventually([&] { return state() == "Sidecar unavailable" && is_proxy_on(); })) << log();
    EXPECT_LT(Clock::now() - removed, 25s * slowness);  // one that is starting is waited for thirty
}

// The profile is valid when the service's core starts and is spoiled on disk afterwards. The
// uninstall then has to start a sidecar although the profile can't be used, and with TUN off,
// which an ordinary user's core can't have. Once the profile is valid again, the next restart
// takes it up.
TEST_F(ServiceModeOfAUser, ARefusedProfileDoesNotKeepTheSidecarFromStarting) {
    home.write("tolmo.yaml", "enable_tun_mode: true");
    home.write("profiles.yaml", "{current: L1, items: [{uid: L1, type: local, name: a, file: L1.yaml}]}");
    home.write("profiles/L1.yaml", "rules: ['MATCH,DIRECT']");
    launch_in_service_mode();
    home.write("profiles/L1.yaml", "rules: ['MATCH,no such group']");  // as after a refresh that was refused
    call("uninstall_service");
    EXPECT_EQ(state(), "Sidecar notInstalled");
    EXPECT_EQ(call("get_runtime_config")["tun"]["enable"], false);
    home.write("profiles/L1.yaml", "rules: ['MATCH,REJECT']");
    call("restart_core");
    EXPECT_THAT(write_json(call("get_runtime_config")["rules"]), HasSubstr("MATCH,REJECT"));
}

TEST_F(ServiceMode, ACoreThatEndsAtItsStartIsToldInItsOwnWords) {
    home.write("profiles.yaml", "{current: L1, items: [{uid: L1, type: local, name: a, file: L1.yaml}]}");
    home.write("profiles/L1.yaml", "rules: ['MATCH,no such group']");
    // Makes the core's check of its configuration succeed, so the missing group isn't found until
    // the core really starts. The program must then pass on the core's own message instead of a
    // general one.
    home.plan_core("check: {exit: 0}");
    install();
    launch();
    auto const failure = call("get_core_startup_error");
    EXPECT_EQ(failure["fault"]["kind"], "coreEnded");
    EXPECT_EQ(failure["fault"]["values"]["said"],
              "Parse config error: rules[0] [MATCH,no such group] error: proxy [no such group] not found");
}

TEST_P(ServiceModeOfAnyone, StagesChangesWithoutARestart) {
    launch_in_service_mode();
    // The same pid before and after the change shows that the configuration reached the running
    // core, and the journal shows by which request it did.
    auto const core = the_core();
    call("patch_brask_config", {{"payload", Mapping{{"log-level", "debug"}, {"ipv6", false}}}});
    EXPECT_EQ(the_core(), core);
    EXPECT_THAT(content(home.path() / "core/journal"), ContainsRegex("\"PUT\".*\"target\":\"/configs"));

    // The installed service knows the core as it was approved, and the appended bytes change the
    // program file. The service must refuse the next change and name that file, the core must run
    // on, and ipv6 must go back to the false that was set before.
    std::ofstream(programs / "tolmo-mihomo", std::ios::app) << "altered";
    auto const refusal = program->call_in_vain("patch_brask_config", {{"payload", Mapping{{"ipv6", true}}}});
    EXPECT_THAT(write_json(refusal), HasSubstr("tolmo-mihomo"));
    EXPECT_TRUE(logs("Service refused the runtime, leaving the core running"));
    EXPECT_EQ(the_core(), core);
    EXPECT_EQ(home.document("config.yaml")["ipv6"], Value(false));

    // After the end the log is complete, so the search for the owner token covers the whole run.
    // The token is looked for in hex, since its raw bytes would hardly show up as such in a text
    // file.
    EXPECT_EQ(program->end(), 0);
    EXPECT_THAT(log(), Not(HasSubstr(to_hex(home.read(owner_token_file)))));
    EXPECT_THAT(running_core_pids(), IsEmpty());
    EXPECT_FALSE(is_proxy_on());
}

TEST_F(ServiceMode, AProfileThatTheServiceCannotRunLeavesTheCoreAlone) {
    home.write("profiles.yaml", "{current: L1, items: [{uid: L1, type: local, name: a, file: L1.yaml}]}");
    home.write("profiles/L1.yaml", "rules: ['MATCH,DIRECT']");
    launch_in_service_mode();
    auto const core = the_core();
    std::string lists;
    // Counts from 0 up to and including 10000, which makes 10001 providers, one more than the
    // service accepts.
    for (int i = 0; i <= 10'000; ++i)
        lists += fmt::format("{}: {{type: http, behavior: domain, url: '{}'}}, ", i, i);
    home.write("profiles/L1.yaml", fmt::format("rule-providers: {{{}}}", lists));
    // The refusal must come back in the answer while the old core and the proxy stay as they are.
    EXPECT_THAT(write_json(program->ask({{"cmd", "enhance_profiles"}})), HasSubstr("more than 10000 files"));
    EXPECT_EQ(the_core(), core);
    EXPECT_TRUE(is_proxy_on());
}

TEST_F(ServiceMode, GuardsTheProxyUntilTheSessionEnds) {
    home.write("tolmo.yaml",
               "{enable_system_proxy: true, enable_proxy_guard: true, proxy_guard_duration: 1}");
    launch_in_service_mode();
    // Plays another program that switches the proxy off. The guard, which is set to an interval of
    // 1, has to switch it on again.
    TestDesktop(home.path()).set("mode", "'none'");
    EXPECT_TRUE(eventually([&] { return is_proxy_on(); }));

    kill(program->pid(), SIGTERM);
    EXPECT_EQ(program->wait_for_end(), 0);
    // The guard must be at rest before the proxy is cleared at the end, or it would bring back a
    // proxy that no core serves.
    EXPECT_FALSE(is_proxy_on());
    EXPECT_TRUE(eventually([] { return running_core_pids().empty(); }));
}

// Clearing the proxy goes through an outside tool that may fail or hang. Neither may keep the
// program from ending with 0 or leave the core running.
TEST_F(ServiceMode, TheCoreEndsWithTheSessionEvenIfTheProxyCannotBeCleared) {
    install();
    TestDesktop const desktop(home.path());
    auto breakable = options();
    breakable.environment["BRASK_TOLMO_GIO"] = desktop.breakable_gio_tool();
    for (auto const* fault : {"[ $1 = set ] && exit 0", "sleep 1000"}) {  // no session bus; one that hangs
        // The tool works again for each start, so the program gets into service mode with the
        // proxy on before the fault sets in.
        desktop.break_gsettings("");
        program.emplace(home.path(), breakable);
        program->shell("started");
        ASSERT_EQ(state(), "Service ready");
        desktop.break_gsettings(fault);
        kill(program->pid(), SIGTERM);
        EXPECT_EQ(program->wait_for_end(), 0);
        EXPECT_TRUE(eventually([] { return running_cores().empty(); })) << fault;
    }
    // The log holds the runs with both faults, so one of them must have used up the time limit for
    // stopping the core.
    EXPECT_THAT(log(), HasSubstr("core stop timed out after 2 seconds"));
}

// The core is killed five times in all. After the first four the service starts it again, and
// after the fifth it gives up. From then on the program reports the stop, takes the proxy down and
// waits for the user's restart.
TEST_F(ServiceMode, AKilledCoreReturnsUntilTheServiceGivesUp) {
    launch_in_service_mode();
    auto kill_core = [] {
        auto const core = the_core();
        kill(core, SIGKILL);
        return core;
    };
    // Asks for exactly one core with a different pid, so neither the dying core nor a moment with
    // two cores counts as a return.
    auto returns = [](pid_t killed) {
        return eventually([&] {
            auto const cores = running_core_pids();
            return cores.size() == 1 && cores.front() != killed;
        });
    };
    // A choice made at run time. The core that the service starts again must end up with it as
    // well, which is checked below by asking the core for its mode.
    call("patch_brask_mode", {{"payload", "direct"}});
    ASSERT_TRUE(returns(kill_core()));
    EXPECT_TRUE(
        comes_in_time([&] { return log().contains("service restarted the core (1 restarts so far)"); }));
    EXPECT_TRUE(comes_in_time([&] {  // between two cores there is no answer
        return program->ask({{"cmd", "plugin:mihomo|get_base_config"}})["ok"]["mode"] == "direct";
    }));
    EXPECT_TRUE(comes_in_time([&] { return log().contains("it is given that again"); }));
    EXPECT_TRUE(comes_in_time([&] {  // it is refused until the program is done with that core
        Mapping const change{{"payload", Mapping{{"theme_mode", "dark"}}}};
        return program->ask({{"cmd", "patch_tolmo_config"}, {"args", change}}).mapping()->contains("ok");
    }));
    EXPECT_EQ(state(), "Service ready");
    EXPECT_TRUE(is_proxy_on());

    // Together with the kill at the beginning these make four returns. The next kill is the one
    // that the service no longer makes good.
    for (int more = 0; more < 3; ++more) ASSERT_TRUE(returns(kill_core()));
    kill_core();
    EXPECT_TRUE(comes_in_time([&] { return !call("get_core_startup_error").is_null(); }));
    EXPECT_EQ(call("get_core_startup_error")["kind"], "serviceCoreStopped");
    EXPECT_EQ(state(), "NotRunning ready");
    EXPECT_FALSE(is_proxy_on());

    call("restart_core");
    EXPECT_EQ(state(), "Service ready");
}

// As after geo data that it has renewed itself and that lack a list.
TEST_F(ServiceMode, ACoreThatNoLongerTakesItsFilesGetsThemAnew) {
    launch_in_service_mode();
    // This is the configuration that the service starts the core from. It now points to a group
    // that doesn't exist, so a plain restart by the service can't succeed, and the program has to
    // hand over its files again.
    std::ofstream(core_home().parent_path() / "brask-tolmo.yaml") << "rules: ['MATCH,gone']";
    kill(the_core(), SIGKILL);
    EXPECT_TRUE(comes_in_time([&] { return log().contains("service owner recovery"); }));
    EXPECT_TRUE(eventually([&] { return state() == "Service ready"; }));
    EXPECT_TRUE(call("get_core_startup_error").is_null());
    EXPECT_TRUE(eventually([&] { return is_proxy_on(); }));
}

// The service and the core are frozen one after the other. While the core still answers, the
// program keeps its state and the proxy. When both are silent it reports NotRunning, although both
// processes exist, and when they wake up it returns to service mode by itself.
TEST_F(ServiceMode, ASilentServiceIsBorneWhileItsCoreAnswers) {
    launch_in_service_mode();
    // Counts the version requests in the core's own journal. A rising number shows that the
    // program asks the core directly while the service is silent.
    auto const version_requests = [&] {
        return std::ranges::count_if(core_journal(home.path(), "request"),
                                     [](Value const& request) { return request["target"] == "/version"; });
    };
    // The same kind of change before and after the freeze. The first one must log nothing about
    // the service writer, so the count of one below belongs to the second.
    call("patch_tolmo_config", {{"payload", Mapping{{"app_log_max_count", 3}}}});
    freeze(the_service());
    call("patch_tolmo_config", {{"payload", Mapping{{"app_log_max_count", 4}}}});
    EXPECT_TRUE(logs("failed to update service writer config: 无法连接到Nimbro Service"));
    EXPECT_EQ(times_logged("service writer"), 1);

    auto const before = version_requests();
    ASSERT_TRUE(comes_in_time([&] { return log().contains("preserving local proxy state"); }));
    EXPECT_TRUE(eventually([&] { return version_requests() > before; }));
    EXPECT_EQ(state(), "Service ready");
    EXPECT_TRUE(is_proxy_on());

    // Now nothing is left that confirms the core works, so the proxy must go off rather than lead
    // to a port where nobody answers.
    freeze(the_core());
    EXPECT_TRUE(comes_in_time([&] { return state() == "NotRunning unavailable"; }));
    EXPECT_EQ(call("get_runtime_state")["serviceUnavailableReason"],
              "service control IPC unavailable after sustained transport failure: the service still runs");
    EXPECT_EQ(call("get_runtime_state")["serviceFault"]["kind"], "serviceSilent");
    EXPECT_FALSE(is_proxy_on());

    // Frozen processes still count as running, so both can be looked up here in order to be woken.
    for (auto const process : {the_core(), the_service()}) kill(process, SIGCONT);
    EXPECT_TRUE(comes_in_time([&] { return state() == "Service ready" && is_proxy_on(); })) << log();
}

TEST_F(ServiceMode, ARestoredBackupKeepsThePortOfACoreWhoseServiceHangs) {
    launch_in_service_mode();
    call("create_local_backup");
    auto const backups = call("list_local_backup");
    // With the service frozen the restored settings can't be given to a new core. The old one goes
    // on, and its port must still be the one it had.
    freeze(the_service());
    call("restore_local_backup", {{"filename", (*backups.list())[0]["filename"]}});
    EXPECT_EQ(call("plugin:mihomo|get_base_config")["mixedPort"], Value(7897));
}

TEST_F(ServiceMode, LosesItsCoreToAnotherOwner) {
    launch_in_service_mode();
    // An owner is told apart by its data folder, not by its uid: both programs run as root. The
    // start of the second one takes the service's core away from the first.
    ProgramHome const other_home;
    DrivenProgram other(other_home.path(), options());
    other.shell("started");

    // Several requests and the watch meet the same loss.
    for (int i = 0; i < 4; ++i) program->send("get_brask_logs");
    EXPECT_EQ(call("get_brask_logs"), Value(List()));
    EXPECT_TRUE(eventually([&] { return state() == "NotRunning ready"; }));
    EXPECT_FALSE(is_proxy_on());
    EXPECT_TRUE(logs("service owner recovery (Displaced)"));
    EXPECT_EQ(times_logged("service owner recovery"), 1);

    // Both ask for the core, the second program last, and that one keeps it. The first must settle
    // on NotRunning and not take the core back by itself, or the two would go on displacing each
    // other.
    call("restart_core");
    other.call("restart_core");
    EXPECT_TRUE(comes_in_time([&] { return state() == "NotRunning ready"; }));
    EXPECT_TRUE(eventually(
        [&] { return write_json(call("get_core_startup_error")).contains("session of another owner"); }));
    EXPECT_THAT(running_core_pids(), SizeIs(1));
}

TEST_F(ServiceMode, OnlyTheUserTakesACoreBackFromAnotherOwner) {
    launch_in_service_mode();
    ProgramHome const other_home;
    DrivenProgram other(other_home.path(), options());
    other.shell("started");
    auto const others = the_core();

    Mapping const open{{"payload", Mapping{{"allow-lan", true}}}};
    // A change of settings is saved but doesn't fetch the core back. The other owner's core keeps
    // its pid and its own allow-lan.
    call("patch_brask_config", open);
    EXPECT_EQ(state(), "NotRunning ready");
    EXPECT_EQ(home.document("config.yaml")["allow-lan"], Value(true));
    EXPECT_EQ(other.call("plugin:mihomo|get_base_config")["allowLan"], Value(false));
    EXPECT_EQ(the_core(), others);

    call("restart_core");
    EXPECT_NE(the_core(), others);
    // The quitting program no longer owns the core and must not stop it for the one that does.
    other.send("exit_app");
    EXPECT_EQ(other.wait_for_end(), 0);
    EXPECT_EQ(state(), "Service ready");
}

TEST_F(ServiceMode, AQuitGoesOnAlthoughTheCoreHasEndedWithItsService) {
    launch_in_service_mode();
    // The service's core ends along with it, so on quitting there is nobody to ask for a stop. The
    // proxy must be cleared all the same.
    kill(the_service(), SIGKILL);
    program->send("exit_app");
    EXPECT_EQ(program->wait_for_end(), 0);
    EXPECT_FALSE(is_proxy_on());
}

TEST_F(ServiceMode, ARestartThatLearnsOfTheLossRecoversOnce) {
    launch_in_service_mode();
    ProgramHome const other_home;
    DrivenProgram other(other_home.path(), options());
    other.shell("started");

    // The restart is the first to meet the loss. It must deal with it and end with its own core,
    // and the check that falls due 5 seconds later must neither recover again nor replace that
    // core.
    call("restart_core");
    auto const core = the_core();
    program->pass(5s);
    EXPECT_TRUE(eventually([&] { return call("get_brask_logs") != Value(List()); }));
    EXPECT_EQ(state(), "Service ready");
    EXPECT_EQ(the_core(), core);
    EXPECT_TRUE(is_proxy_on());
    EXPECT_TRUE(logs("service owner recovery"));  // the file is written in the background
    EXPECT_EQ(times_logged("service owner recovery"), 1);
}

TEST_F(ServiceMode, AKilledProgramFindsItsCoreAgainOnTheSamePort) {
    launch_in_service_mode();
    auto const orphan = the_core();
    // Killed, the program can't stop its core, and the service goes on running it. The next launch
    // replaces that core, but must not move to another port because the old one may still hold
    // 7897.
    program->kill();
    launch();
    EXPECT_EQ(state(), "Service ready");
    EXPECT_NE(the_core(), orphan);
    EXPECT_TRUE(eventually([&] { return call("plugin:mihomo|get_base_config")["mixedPort"] == 7897; }));
}

TEST_F(ServiceModeOfAUser, QuitsWhileTheLaunchWaitsForTheService) {
    home.write("tolmo.yaml", "enable_tun_mode: true");
    install();
    freeze(the_service());
    give_home_to_user();
    program.emplace(home.path(), options());
    // The first attempt is the detection's.
    ASSERT_TRUE(eventually([&] { return times_logged("WARN Failed to connect") > 1; })) << log();

    auto const asked = Clock::now();
    EXPECT_EQ(program->end(), 0);
    EXPECT_LT(Clock::now() - asked, 8s * slowness);  // the launch tries for more than ten
    // With -t mihomo merely checks a configuration and exits. If each recorded start carries it,
    // no core was launched after the user had quit.
    EXPECT_THAT(core_journal(home.path(), "start"),
                Each(ResultOf([](Value const& start) { return write_json(start); }, HasSubstr("\"-t\""))));
}

TEST_F(ServiceModeOfAUser, AUnitThatDoesNotStartHoldsUpNothing) {
    install();
    kill(the_service(), SIGTERM);
    ASSERT_TRUE(eventually([] { return query_service_process()->pid == 0; }));
    remove(service_pid_file());  // as after a reboot
    write(home.path() / "start-link", "");
    // Registers the service anew with the cores it already has and with a start link. The program
    // thus finds an installed service whose unit should start it but doesn't.
    ASSERT_TRUE(save_service_registration({.start_link = home.path() / "start-link",
                                           .approved_users = {user},
                                           .cores = open_registered_service().take()->cores}));
    // The mark is deleted before both rounds, so finding it shows that this very launch has
    // written it. The timed launch afterwards finds it in place and can start its core without
    // waiting for the service.
    for (int i = 0; i < 2; ++i) {
        fs::remove(home / ".early-core");
        launch();
        ASSERT_TRUE(eventually([&] { return exists(home / ".early-core"); }));  // for the next start
        program->end();
    }
    auto const began = Clock::now();
    launch();
    EXPECT_LT(Clock::now() - began, 8s * slowness);  // a service that runs is waited for longer
    EXPECT_EQ(state(), "Sidecar unavailable");
    EXPECT_TRUE(is_proxy_on());
    EXPECT_TRUE(logs("the core was launched at once"));
}

TEST_F(ServiceModeOfAUser, AStartBearsAServiceThatIsLateWithItsFirstAnswer) {
    install();
    freeze(the_service());
    give_home_to_user();
    program.emplace(home.path(), options());
    // The service wakes after the program has noted once that it doesn't answer. The start must
    // still end in service mode and not with a sidecar.
    ASSERT_TRUE(eventually([&] { return times_logged("service IPC is unavailable") > 0; }));
    kill(the_service(), SIGCONT);
    program->shell("started");
    EXPECT_EQ(state(), "Service ready");
}

TEST_F(ServiceModeOfAUser, GetsItsCoreOnceAServiceAnswersThatTheStartHasGivenUp) {
    home.write("tolmo.yaml", "{enable_tun_mode: true, enable_system_proxy: true}");
    install();
    freeze(the_service());
    give_home_to_user();
    program.emplace(home.path(), options());
    // TUN mode is wanted, which a sidecar of this user can't offer, so the start ends without any
    // core. When the service answers again, the program has to fetch its core without being asked.
    ASSERT_TRUE(comes_in_time([&] { return log().contains("Sidecar fallback withheld"); })) << log();
    program->shell("started");
    program->ask({{"cmd", "restart_core"}});  // waits for what the start has left to do
    EXPECT_EQ(state(), "NotRunning unavailable");
    kill(the_service(), SIGCONT);
    EXPECT_TRUE(comes_in_time([&] { return state() == "Service ready" && is_proxy_on(); })) << log();
    EXPECT_EQ(running_core_pids().size(), 1);
}

TEST_F(ServiceModeOfAUser, QuitsWhileTheServiceWaitsForALateCore) {
    install();
    // The core's process exists for long before it is ready. The quit must neither wait for it nor
    // leave it behind once the service gets to it.
    home.plan_core("start-after: 600000");
    give_home_to_user();
    program.emplace(home.path(), options());
    ASSERT_TRUE(eventually([] { return !running_core_pids().empty(); }));
    auto const asked = Clock::now();
    EXPECT_EQ(program->end(), 0);
    EXPECT_LT(Clock::now() - asked, 8s * slowness);
    EXPECT_TRUE(eventually([] { return running_core_pids().empty(); }));
    EXPECT_FALSE(is_proxy_on());
}

TEST_F(ServiceMode, NoCoreStartsWhileAnotherHoldsTheExecutionLock) {
    // The test itself holds the lock under which a core may run. Neither a sidecar nor the service
    // may start one as long as it is held, although the installation as such succeeds.
    auto lock = std::optional(acquire_core_execution_lock().take());
    launch();
    EXPECT_THAT(write_json(call("get_core_startup_error")),
                HasSubstr("another Service or Sidecar owns core execution"));

    EXPECT_EQ(call("install_service"), installed);
    EXPECT_THAT(write_json(program->call_in_vain("restart_core")), HasSubstr("(code 1010)"));
    // The held lock counts as something that may pass, so the start is tried five times. When it
    // is released, the program gets its core without another command.
    EXPECT_TRUE(logs("service start attempt 5/5 failed"));
    EXPECT_EQ(state(), "NotRunning ready");
    EXPECT_THAT(running_core_pids(), IsEmpty());

    lock.reset();
    EXPECT_TRUE(comes_in_time([&] { return state() == "Service ready"; }));
}

TEST_F(ServiceMode, AServiceOfAnotherVersionNeedsAReinstall) {
    // Answers in the service's place with scripted replies. The list of requests it has received
    // later shows what the program asked for and what it didn't.
    ScriptedService service;
    // Busy, or the program would fall back to the sidecar and call the service unavailable.
    service.answer("/installation", R"([0,"",["",["2.8.2",[2,6],5],[["tolmo-mihomo",["ready"]]],true]])");
    // The accepted answer is ["2.8.2",[2,6],5]. The first three cases differ from it in one place
    // each, and the last gives no version at all. All four must count as a mismatch.
    for (auto const* version :
         {R"(["2.8.1",[2,6],5])", R"(["2.8.2",[1,6],5])", R"(["2.8.2",[2,6],7])", "null"}) {
        service.answer("/version", fmt::format(R"([0,"",{}])", version));
        launch();
        EXPECT_EQ(call("get_runtime_state")["service"], "versionMismatch") << version;
        // Whatever is decided about it, its core must end first.
        EXPECT_THAT(write_json(call("get_core_startup_error")), HasSubstr("active or recovering core"));
    }
    EXPECT_THAT(service.targets(), Not(Contains("/brask/start")));
}

TEST_F(ServiceModeOfAUser, AnOlderServiceWorksOnAndItsUpdateIsOfferedOnce) {
    auto const has_update = [&] { return call("get_runtime_state")["serviceHasUpdate"]; };
    launch_in_service_mode();
    EXPECT_EQ(has_update(), false);
    auto const ours = programs / service_program;
    // The packaged service now differs from the installed one, which is what counts as an update.
    // The installed copy lies in the state folder and goes on working.
    std::ofstream(ours, std::ios::app) << "newer";
    // The offer is made once and remembered across launches, while the state keeps saying that
    // there is an update. Without the packaged file there is nothing to update to.
    for (bool const is_offered : {true, false}) {
        launch();
        EXPECT_EQ(state(), "Service ready");
        EXPECT_EQ(has_update(), true);
        EXPECT_EQ(call("take_service_update_offer"), is_offered);
    }
    rename(ours, programs / "elsewhere");
    launch();
    EXPECT_EQ(has_update(), false);

    rename(programs / "elsewhere", ours);
    // The file remembers which version the user has been told about. Another version in it makes
    // the offer due again.
    home.write(".told-service-update", "2.5.0");
    launch();
    EXPECT_EQ(call("take_service_update_offer"), true);
    EXPECT_EQ(call("reinstall_service"), installed);
    EXPECT_EQ(has_update(), false);
    call("restart_core");
    EXPECT_EQ(state(), "Service ready");
}

TEST_F(ServiceModeOfAUser, TunModeOutlastsAnUpdateThatBringsANewerCore) {
    home.write("tolmo.yaml", "enable_tun_mode: true");
    home.write("profiles.yaml", "{current: L1, items: [{uid: L1, type: local, name: a, file: L1.yaml}]}");
    home.write("profiles/L1.yaml", "rules: ['MATCH,DIRECT']");
    launch_in_service_mode();
    auto const approved = content(programs / "tolmo-mihomo");
    // As the package does it: the core keeps its time, and the program comes last.
    for (auto const* name : {"tolmo-mihomo", "brask-tolmo-driver"}) {
        // Written beside the target and moved over it, so the old file's running process keeps its
        // own content. The old time is restored, so the program can't tell by the time that the
        // core has changed.
        auto const unpacked = programs / "unpacked";
        copy_file(programs / name, unpacked);
        std::ofstream(unpacked, std::ios::app) << "newer";
        last_write_time(unpacked, last_write_time(programs / name));
        rename(unpacked, programs / name);
    }
    // Reads the program file that the running core was really started from, whatever now lies at
    // its path.
    auto const running = [] { return content(fmt::format("/proc/{}/exe", the_core())); };
    for (bool const is_offered : {true, false}) {
        launch();
        EXPECT_EQ(state(), "Service ready");
        EXPECT_EQ(call("plugin:mihomo|get_base_config")["tun"]["enable"], true);
        // Compared inside EXPECT_TRUE, so that a failure doesn't print two whole binaries.
        EXPECT_TRUE(running() == approved);
        EXPECT_EQ(call("get_runtime_state")["serviceHasUpdate"], true);
        EXPECT_EQ(call("take_service_update_offer"), is_offered);
        EXPECT_EQ(call("take_service_repair_notice"), false);
    }
    auto const core = the_core();
    home.write("profiles/L1.yaml", "rules: ['MATCH,REJECT']");
    call("enhance_profiles");
    EXPECT_THAT(write_json(call("plugin:mihomo|get_rules")), HasSubstr("REJECT"));
    EXPECT_EQ(the_core(), core);

    // The newer packaged core accepts this rule in its check, but the approved one that the
    // service still runs doesn't know it. That is the case in which the user has to be told that a
    // repair is needed.
    home.plan_core("check: {exit: 0}");
    home.write("profiles/L1.yaml", "rules: ['MATCH,only the newer core knows this']");
    launch();
    EXPECT_EQ(call("take_service_repair_notice"), true);

    home.write("profiles/L1.yaml", "rules: ['MATCH,DIRECT']");
    EXPECT_EQ(call("repair_service"), installed);
    call("restart_core");
    EXPECT_EQ(state(), "Service ready");
    // After the repair and a restart the packaged core itself is running and the update is done.
    EXPECT_TRUE(running() == content(programs / "tolmo-mihomo"));
    EXPECT_EQ(call("get_runtime_state")["serviceHasUpdate"], false);
}

TEST_F(ServiceModeOfAUser, GetsItsDataFolderBackFromRoot) {
    constexpr auto token = owner_token_file;
    install();
    give_home_to_user();
    // Plays a home that a program running as root has used: the folder, the token and a file of
    // the user all belong to root. The user must get them back with the notes unchanged. The token
    // must be replaced, since the old one was made under someone else's name.
    write(home / token, std::string(32, 'x'), 0600);
    write(home / "notes.txt", "mine");
    ASSERT_EQ(chown((home / "").c_str(), root, root), 0);
    permissions(home / "", fs::perms(0755));
    program.emplace(home.path(), options());
    program->shell("started");

    EXPECT_EQ(state(), "Service ready");
    // The empty name stands for the data folder itself.
    for (auto const* name : {"", "notes.txt", token.data()}) EXPECT_EQ(owner_of(home / name), user) << name;
    EXPECT_EQ(home.read("notes.txt"), "mine");
    EXPECT_NE(home.read(token), std::string(32, 'x'));
}

TEST_F(ServiceModeOfAUser, TakesNewerGeodataFromTheServiceOnceItHasSettled) {
    auto const now = fs::file_time_type::clock::now();
    home.write("core/geoip.dat", some_lists("old", '\n'));
    last_write_time(home / "core/geoip.dat", now - 2h);
    launch_in_service_mode();
    // Puts a file with the given time into the service's folder and then makes an unrelated
    // change, since that is an occasion on which the program looks for newer files.
    auto const download = [&](std::string const& bytes, auto time) {
        write(core_home() / "geoip.dat", bytes);
        last_write_time(core_home() / "geoip.dat", time);
        call("patch_brask_config", {{"payload", Mapping{{"ipv6", false}}}});
    };

    // More than 2.5 million bytes, to show that a large file arrives whole. It is an hour old
    // while the user's copy is two hours old, so it wins, and its time comes along with it.
    auto const large = some_lists(std::string(2'500'000, 'n'), '\n');
    download(large, now - 1h);
    EXPECT_TRUE(home.read("core/geoip.dat") == large);
    EXPECT_EQ(last_write_time(home / "core/geoip.dat"), now - 1h);

    // A time in the future can't be that of a finished download, so the good copy must stay and no
    // half-written temporary file may be left.
    download("still being written", now + 1h);
    EXPECT_TRUE(home.read("core/geoip.dat") == large);
    for (auto const& entry : fs::directory_iterator(home / "core"))
        EXPECT_NE(entry.path().extension(), ".tmp");
}

// As on a full disk.
TEST_F(ServiceModeOfAUser, KeepsACoreWhoseNewFilesHaveNoPlace) {
    launch_in_service_mode();
    auto const core = the_core();
    home.write("core/geoip.dat", some_lists("new", '\n'));
    // Takes away the right to write. Root would not be held up by that, so the refusal also shows
    // that the new files are put there with the user's rights. The running core must survive it.
    permissions(core_home(), fs::perms::owner_read | fs::perms::owner_exec);
    program->call_in_vain("restart_core");
    EXPECT_EQ(the_core(), core);
    permissions(core_home(), fs::perms::owner_all);
    call("restart_core");
    EXPECT_NE(the_core(), core);
    EXPECT_EQ(content(core_home() / "geoip.dat"), some_lists("new", '\n'));
}

TEST_F(ServiceModeOfAUser, MirrorsWhatTheCoreDownloadsForAProvider) {
    constexpr char rules[] = "payload: [a.example]\n";
    // The server's handler may read it on another thread while the test changes it.
    std::atomic<bool> is_blocked = false;
    // Port 0 lets the system choose a free port, so the server must exist before the profile that
    // names its address is written.
    http::Server web(http::Listener::tcp("127.0.0.1", 0).take(), [&](auto&, auto&) {
        return http::Answer{.status = is_blocked ? 403 : 200, .body = rules};
    });
    home.write("profiles.yaml", "{current: L1, items: [{uid: L1, type: local, name: a, file: L1.yaml}]}");
    home.write(
        "profiles/L1.yaml",
        fmt::format(
            "proxies: []\nrule-providers: {{ads: {{type: http, behavior: domain, path: rules/ads.yaml, "
            "url: 'http://127.0.0.1:{}/ads'}}}}",
            web.port()));
    launch_in_service_mode();
    // The path in the runtime configuration is relative and holds both below the service's folder
    // and below the user's.
    fs::path const place = call("get_runtime_config")["rule-providers"]["ads"]["path"].text()->str();
    ASSERT_TRUE(eventually([&] { return content(core_home() / place) == rules; }));
    EXPECT_TRUE(is_missing(home / "core" / place));

    // Real time only, in which the run that the start has asked for is still far away.
    std::this_thread::sleep_for(1s);
    EXPECT_EQ(call("sync_runtime_providers"), Value());
    EXPECT_TRUE(eventually([&] { return content(home / "core" / place) == rules; }));
    // One entry in the folder means that the copying has left no temporary file beside the list.
    EXPECT_EQ(std::ranges::distance(fs::directory_iterator((home / "core" / place).parent_path())), 1);
    EXPECT_EQ(last_write_time(home / "core" / place), last_write_time(core_home() / place));

    // A service that is installed anew has no lists, and their site may be out of reach by then.
    is_blocked = true;
    EXPECT_EQ(call("reinstall_service"), installed);
    // Between the reinstall and the restart no core runs that could write the list again. With the
    // site blocked as well, it can come from the user's mirrored copy alone.
    remove_all(core_home());
    call("restart_core");
    EXPECT_EQ(state(), "Service ready");
    EXPECT_EQ(content(core_home() / place), rules);
}

TEST_F(ServiceModeOfAUser, TakesOverAListOfNodesThatTheUserEdits) {
    home.write("profiles.yaml", "{current: L1, items: [{uid: L1, type: local, name: a, file: L1.yaml}]}");
    home.write("profiles/L1.yaml", "proxy-providers: {p: {type: file, path: ./list.yaml}}");
    home.write("core/list.yaml", "proxies: []");
    // The core's error names the file in the service's folder, which the user doesn't know. The
    // program must turn it into the path in the user's own folder.
    home.plan_core(fmt::format(
        "answers: [{{request: PUT /providers/proxies/p, status: 503, message: open {}/list.yaml}}]",
        core_home().native()));
    launch_in_service_mode();
    auto const edit = [&](std::string const& text) {
        home.write("core/list.yaml", text);
        return text;
    };
    // The edited list has to reach the service's folder before the core is asked to read it, so it
    // is there although the core refuses. The second edit shows the same for a rebuild of the
    // configuration.
    auto const by_update = edit("proxies: [] # edited");
    auto const refusal =
        program->call_in_vain("plugin:mihomo|update_proxy_provider", {{"providerName", "p"}});
    EXPECT_EQ(content(core_home() / "list.yaml"), by_update);
    EXPECT_THAT(write_json(refusal), HasSubstr(fmt::format("open {}", (home / "core/list.yaml").native())));
    auto const by_build = edit("proxies: [] # once more");
    EXPECT_EQ(call("enhance_profiles")["status"], "valid");
    EXPECT_EQ(content(core_home() / "list.yaml"), by_build);
}

TEST_F(ServiceModeOfAUser, TakesOverListsThatAreUpdatedAtOnce) {
    constexpr int count = 20;
    std::string lists;
    for (int i = 0; i < count; ++i) {
        lists += fmt::format("{0}: {{type: file, path: ./{0}.yaml}}, ", i);
        home.write(fmt::format("core/{}.yaml", i), "proxies: []");
    }
    home.write("profiles.yaml", "{current: L1, items: [{uid: L1, type: local, name: a, file: L1.yaml}]}");
    home.write("profiles/L1.yaml", fmt::format("proxy-providers: {{{}}}", lists));
    launch_in_service_mode();
    std::string const edited = "proxies: [] # edited";
    std::vector<std::uint64_t> updates;
    // Starts 20 updates without waiting, so their copies overlap. Below, each list is checked
    // right after its own answer, by which time the edited text must be in the service's folder.
    for (int i = 0; i < count; ++i) {
        home.write(fmt::format("core/{}.yaml", i), edited);
        updates.push_back(program->begin({{"cmd", "plugin:mihomo|update_proxy_provider"},
                                          {"args", Mapping{{"providerName", std::to_string(i)}}}}));
    }
    for (int i = 0; i < count; ++i) {
        program->wait_for_answer(updates[i]);
        EXPECT_EQ(content(core_home() / fmt::format("{}.yaml", i)), edited) << i;
    }
}

TEST_F(ServiceModeOfAUser, OpensItsWindowBeforeTheServiceAnswers) {
    install();
    give_home_to_user();
    // The program has to answer while the service is stopped. The change is therefore begun
    // without waiting, and its answer is read after the service runs again; a plain call would
    // block here.
    kill(the_service(), SIGSTOP);
    program.emplace(home.path(), options());
    EXPECT_EQ(state(), "NotRunning unknown");
    auto const change = program->begin(
        {{"cmd", "patch_brask_config"}, {"args", Mapping{{"payload", Mapping{{"ipv6", false}}}}}});
    kill(the_service(), SIGCONT);
    EXPECT_TRUE(program->wait_for_answer(change)["err"].is_null());
    program->shell("started");
    EXPECT_EQ(state(), "Service ready");
}

TEST_F(ServiceModeOfAUser, ARefusedPromptChangesNothing) {
    launch();
    auto const sidecar = the_core();
    auto const before = call("get_runtime_state");
    // What pkexec returns when the user dismisses the dialog. The whole runtime state must be as
    // before, with no action left pending.
    set_prompt("exit 126");
    EXPECT_EQ(program->call_in_vain("install_service")["code"], "SERVICE_INSTALL_FAILED");
    EXPECT_EQ(call("get_runtime_state"), before);
    EXPECT_EQ(before["pendingAction"], Value());
    EXPECT_EQ(the_core(), sidecar);
    EXPECT_TRUE(is_proxy_on());

    // install() calls the installer directly, so the refusing prompt doesn't stand in the way
    // here. It does for the two commands that go through the program.
    launch_in_service_mode();
    auto const core = the_core();
    for (std::string const action : {"reinstall", "uninstall"}) {
        auto const refusal = program->call_in_vain(action + "_service");
        EXPECT_THAT(write_json(refusal), AllOf(HasSubstr(action + " service"),
                                               HasSubstr(R"("fault":{"kind":"rightsNotGranted"})")));
        EXPECT_EQ(state(), "Service ready");
        EXPECT_EQ(the_core(), core);
        EXPECT_TRUE(is_proxy_on());
    }
}

TEST_F(ServiceModeOfAUser, IsRemovedAlsoIfAnotherOwnerStartsTheNextCore) {
    launch_in_service_mode();
    // Runs the real uninstaller without exec, so that the script goes on. On success it starts a
    // copy of sleep under the core's name, detached by setsid, which the program then finds
    // running before it can start its sidecar.
    set_prompt(R"(PKEXEC_UID=$(id -u) become --reuid 0 --regid 0 --clear-groups "$@" || exit
cp /bin/sleep "$HOME/run/tolmo-mihomo"
setsid -f "$HOME/run/tolmo-mihomo" 600 >/dev/null 2>&1)");
    call("uninstall_service");
    EXPECT_EQ(state(), "NotRunning notInstalled");
    EXPECT_THAT(write_json(call("get_core_startup_error")), HasSubstr("already running"));
    auto const other = ensure_no_running_core();
    ASSERT_FALSE(other);
    // That process belongs to neither the program nor the service, so the test must end it itself,
    // or TearDown would find a core running.
    kill(other.failure().find<CoreStillRunning>()->pid, SIGKILL);
}

TEST_F(ServiceModeOfAUser, AnOpenPromptHoldsUpNeitherTheEndOfTheCoreNorAQuit) {
    launch();
    // The file tells the test that the prompt is open. The sleep then keeps it open beyond the end
    // of the test, so neither the proxy's removal nor the quit may wait for an answer.
    set_prompt(fmt::format("touch {}/asked; exec sleep 1000", home.path().string()));
    program->send("install_service");
    ASSERT_TRUE(eventually([&] { return exists(home.path() / "asked"); }));
    kill(the_core(), SIGKILL);
    EXPECT_TRUE(eventually([&] { return !is_proxy_on(); }));
    program->send("exit_app");
    EXPECT_EQ(program->wait_for_end(), 0);
}

TEST_F(ServiceModeOfAUser, AnOpenPromptHoldsUpNoChangeAndTheInstallerWaitsForOne) {
    launch();
    // The prompt stays open until the test writes the second file, and then goes on as the usual
    // one does. Meanwhile changes and a restart must work as if nobody had asked for an
    // installation.
    set_prompt(
        fmt::format("touch {0}/asked; until [ -e {0}/answered ]; do sleep 0.05; done\n"
                    "PKEXEC_UID=$(id -u) exec become --reuid 0 --regid 0 --clear-groups \"$@\"",
                    home.path().string()));
    auto const installation = program->begin({{"cmd", "install_service"}});
    ASSERT_TRUE(eventually([&] { return exists(home.path() / "asked"); }));
    call("patch_tolmo_config", {{"payload", Mapping{{"language", "de"}}}});
    call("restart_core");
    EXPECT_EQ(state(), "Sidecar notInstalled");

    // A frozen core can't answer, so the change that follows stays under way until the core is
    // woken.
    kill(the_core(), SIGSTOP);
    Value const slow = Mapping{{"unified-delay", true}};
    auto const change = program->begin({{"cmd", "patch_brask_config"}, {"args", Mapping{{"payload", slow}}}});
    ASSERT_TRUE(logs("Unregistered Brask configuration key"));
    write(home.path() / "answered", "");
    // For half a second after the prompt is answered nothing may be installed, since the
    // installation has to wait for the change that was begun before.
    Wait const moment(500ms);
    while (sleep_for(10ms, moment)) ASSERT_TRUE(is_missing(service_state_folder()));
    kill(the_core(), SIGCONT);
    EXPECT_TRUE(program->wait_for_answer(change).mapping()->contains("ok"));
    EXPECT_EQ(program->wait_for_answer(installation)["ok"], installed);
    EXPECT_EQ(state(), "Sidecar ready");
}

TEST_F(ServiceMode, GoesOnWithTheSidecarWhenTheInstallerRejectsTheCore) {
    // The mode becomes 0777, so anyone could replace the content of a program that the service
    // would run. The installer rejects it, and the outcome is a running sidecar with a reason and
    // no call for attention.
    permissions(programs / "tolmo-mihomo", fs::perms::all);
    launch();
    auto const outcome = call("install_service");
    EXPECT_EQ(outcome["status"], "sidecar");
    EXPECT_THAT(outcome["reason"].text()->str(), StartsWith("tolmo-mihomo: "));
    EXPECT_EQ(state(), "Sidecar unavailable");
    EXPECT_EQ(call("get_runtime_state")["serviceNeedsAttention"], false);
    EXPECT_THAT(running_core_pids(), SizeIs(1));
}

TEST_F(ServiceMode, OnlyTheSelectedCoreDecidesWhetherTheInstallationHasSucceeded) {
    launch_in_service_mode();
    // The other core is first made unacceptable and then removed. The selected one is untouched,
    // so both commands must still report success.
    permissions(programs / "tolmo-mihomo-alpha", fs::perms::all);
    EXPECT_EQ(call("reinstall_service"), installed);
    remove(programs / "tolmo-mihomo-alpha");
    EXPECT_EQ(call("repair_service"), installed);
    call("restart_core");
    EXPECT_EQ(state(), "Service ready");
}

TEST_F(ServiceModeOfAUser, GetsTunOnlyUnderTheService) {
    launch();
    EXPECT_EQ(call("install_service"), installed);
    call("restart_core");
    // The last round leaves TUN on, which the next launch must keep.
    for (bool const on : {true, false, true}) {
        call("patch_tolmo_config", {{"payload", Mapping{{"enable_tun_mode", on}}}});
        EXPECT_EQ(state(), "Service ready");
        // The stand-in says so only if it holds CAP_NET_ADMIN.
        EXPECT_EQ(call("plugin:mihomo|get_base_config")["tun"]["enable"], on);
    }
    launch();
    EXPECT_EQ(call("plugin:mihomo|get_base_config")["tun"]["enable"], true);
}

TEST_F(ServiceModeOfAUser, AnAlteredCoreRunsAsASidecarUntilTheRepair) {
    install();
    // Altered after the approval, so the service must refuse it at the start. Such a refusal can't
    // pass by itself and is tried once, unlike a held lock, which is tried five times.
    std::ofstream(programs / "tolmo-mihomo", std::ios::app) << "altered";
    launch();
    EXPECT_EQ(state(), "Sidecar unavailable");
    EXPECT_THAT(write_json(call("get_runtime_state")["serviceUnavailableReason"]), HasSubstr("(code 1003)"));
    EXPECT_TRUE(logs("falling back to Sidecar"));
    EXPECT_EQ(times_logged("service start attempt"), 1);
    // The notice is handed out once and then counts as seen.
    EXPECT_EQ(call("take_service_repair_notice"), true);
    EXPECT_EQ(call("take_service_repair_notice"), false);
    EXPECT_TRUE(is_proxy_on());

    EXPECT_EQ(call("repair_service"), installed);
    call("restart_core");
    EXPECT_EQ(state(), "Service ready");
    EXPECT_EQ(call("take_service_fallback_notice"), Value());
}

TEST_F(ServiceModeOfAUser, OneRefusedCoreDoesNotKeepTheOtherFromTheService) {
    launch_in_service_mode();
    // The refusal of one core must not mark the service as unusable. After the switch to the
    // approved core it is used again at once.
    for (auto const* core : {"tolmo-mihomo-alpha", "tolmo-mihomo"}) {  // the first isn't installed
        call("change_brask_core", {{"braskCore", core}});
        EXPECT_EQ(state(), core == service_cores[0] ? "Service ready" : "Sidecar unavailable");
    }
}

TEST_F(ServiceModeOfAUser, AForeignDataFolderLeadsToTheSidecar) {
    launch();
    EXPECT_EQ(call("install_service"), installed);
    // With mode 0777 the user can still write to the folder but doesn't own it, and the service
    // goes by the owner. The program falls back to a sidecar and offers the command that mends it.
    ASSERT_EQ(chown((home / "").c_str(), root, root), 0);
    permissions(home / "", fs::perms::all);
    EXPECT_THAT(write_json(program->call_in_vain("restart_core")), HasSubstr("(code 1012)"));
    EXPECT_THAT(PrintToString(program->other_lines()), HasSubstr("service_core::app_data_not_owned"));
    // For uid 1000 the command begins with sudo chown -R 1000:1000. Joining with an empty name
    // adds a slash at the end, which parent_path takes off again.
    EXPECT_EQ(call("take_service_owner_notice"),
              fmt::format("sudo chown -R {0}:{0} '{1}'", user, (home / "").parent_path().native()));
    EXPECT_EQ(state(), "Sidecar unavailable");
    EXPECT_TRUE(is_proxy_on());

    ASSERT_EQ(chown((home / "").c_str(), user, user), 0);
    call("restart_core");
    EXPECT_EQ(state(), "Service ready");
}

TEST_F(ServiceMode, AsksOnceMoreBeforeAnUnansweredStagingReplacesTheCore) {
    // A reply of success without a result. For the stop that is enough, but as a reply to staging
    // it lacks what the program needs.
    constexpr char done[] = R"([0,"",null])";
    auto const staged = home.path() / "core/staged.yaml";
    write(staged, "mixed-port: 7897");
    ScriptedService service;
    service.answer("/version", R"([0,"",["2.8.2",[2,6],5]])");
    service.answer("/installation", R"([0,"",["",["2.8.2",[2,6],5],[["tolmo-mihomo",["ready"]]],false]])");
    service.answer("/brask/stop", done);
    service.answer("/status", R"([0,"",[true,7,"Running",1,null,null,0,null,true,7,0,null]])");
    create_directory(service_core_socket(root).parent_path());
    std::shared_ptr<Child> core;
    // The first start request launches a real core on the service's socket and waits until the
    // socket is there. Later ones leave that core running and give the same answer, so here a
    // restart shows in the number of requests and not in a new pid.
    service.script("/brask/start", [&](auto&, auto&) {
        if (!core)
            core = Child::start(
                       {.path = programs / "tolmo-mihomo",
                        .arguments = core_arguments(staged.parent_path(), staged, service_core_socket(root)),
                        .drops_output = true})
                       .take();
        eventually([] { return !is_missing(service_core_socket(root)); });
        return R"([0,"",[[7],["not_requested"]]])";
    });
    launch();
    ASSERT_EQ(state(), "Service ready");

    struct Case {
        std::optional<std::string> second_reply;  // none: it never comes
        std::string logged;
        // The total since the launch, which accounts for the first. If the second ask confirms the
        // staging, it stays at 1. An empty result and a missing answer add one restart each, which
        // makes 2 and then 3.
        int starts;
    };
    for (auto const& [second_reply, logged, starts] :
         std::vector<Case>{{fmt::format(R"([0,"",["staged","{}"]])", staged.native()), "asking once more", 1},
                           {done, "; asked again: Nimbro Service 未返回运行时暂存结果", 2},
                           {std::nullopt, "; the second ask did not answer either", 3}}) {
        service.script("/brask/stage-runtime",
                       [second_reply, asks = std::make_shared<std::atomic<int>>()](auto&, Wait const& wait) {
                           if (++*asks == 1) return std::string("lost");
                           if (!second_reply) sleep_for(1min, wait);
                           return second_reply.value_or("");
                       });
        // Gives false, true and false in turn, so that each round changes something.
        call("patch_brask_config", {{"payload", Mapping{{"ipv6", starts == 2}}}});
        EXPECT_TRUE(logs(logged)) << logged;
        EXPECT_EQ(std::ranges::count(service.targets(), "/brask/start"), starts) << logged;
    }
    // The fixture's program would outlive the scripted service and the core, which are local to
    // this test, so it has to end first.
    program.reset();
}

TEST_F(ServiceMode, ARestartNoticesThatTheServiceHasBeenKilled) {
    launch_in_service_mode();
    kill(the_service(), SIGKILL);
    ASSERT_TRUE(eventually([] { return running_core_pids().empty(); }));
    // The restart meets the dead service, falls back to a sidecar and counts as the one recovery,
    // so no second one may follow from the periodic check.
    call("restart_core");
    EXPECT_EQ(state(), "Sidecar unavailable");
    EXPECT_TRUE(is_proxy_on());
    EXPECT_TRUE(logs("service owner recovery"));
    EXPECT_EQ(times_logged("service owner recovery"), 1);
}

TEST_F(ServiceModeOfAUser, ItsCoreReturnsWithARestartedService) {
    home.write("tolmo.yaml", "{enable_tun_mode: true, enable_system_proxy: true}");
    launch_in_service_mode();
    auto const lost = the_core();
    // Older events could already show NotRunning. After this the loop below sees what comes after
    // the kill.
    program->discard_events();
    kill(the_service(), SIGKILL);
    ASSERT_TRUE(eventually([] { return running_core_pids().empty(); }));
    start_service_again();  // else it would count as switched off, since no unit starts it here
    Value shown;
    while (shown["mode"] != "NotRunning") shown = program->wait_for_event("tolmo://run-state-changed");
    EXPECT_EQ(shown["isStarting"], true) << "the user is asked about the service";
    EXPECT_TRUE(comes_in_time(
        [&] { return running_core_pids().size() == 1 && call("get_runtime_state")["tunActive"] == true; }));
    EXPECT_EQ(state(), "Service ready");
    EXPECT_NE(the_core(), lost);
    EXPECT_TRUE(eventually([&] { return is_proxy_on(); }));
}

TEST_F(ServiceModeOfAUser, AServiceThatHasEndedForGoodIsNotWaitedFor) {
    home.write("tolmo.yaml", "{enable_tun_mode: true, enable_system_proxy: true}");
    launch_in_service_mode();
    kill(the_service(), SIGKILL);
    // Here nothing starts the service again, so the restart should find that out and use a sidecar
    // well before the time granted to a service that is starting.
    auto const killed = Clock::now();
    call("restart_core");
    EXPECT_LT(Clock::now() - killed, 12s * slowness);
    EXPECT_EQ(state(), "Sidecar unavailable");
    EXPECT_TRUE(is_proxy_on());
}

TEST_F(ServiceModeOfAUser, ASettingsChangeWhileTheServiceHangsLeavesCoreAndProxyInAgreement) {
    home.write("tolmo.yaml", "{enable_tun_mode: true, enable_system_proxy: true}");
    launch_in_service_mode();
    auto const core = the_core();
    freeze(the_service());
    auto const asked = Clock::now();
    // TUN can't be switched off without the service, which still holds the core. Both commands
    // must fail within 16 seconds together, and the state must go on reporting what the old core
    // really does.
    Mapping const tun_off{{"payload", Mapping{{"enable_tun_mode", false}}}};
    EXPECT_THAT(write_json(program->call_in_vain("patch_tolmo_config", tun_off)),
                HasSubstr("does not answer"));
    EXPECT_EQ(program->call_in_vain("restart_core")["fault"]["kind"], "serviceSilent");
    EXPECT_LT(Clock::now() - asked, 16s * slowness);
    EXPECT_EQ(call("get_runtime_state")["tunActive"], true);
    EXPECT_EQ(the_core(), core);
    EXPECT_TRUE(is_proxy_on());
    // Now it may carry out what it was asked.
    kill(the_service(), SIGCONT);
    // Real time for the woken service to work off the requests it received while frozen. Whatever
    // it does with them, one core and the proxy must be left in the end.
    std::this_thread::sleep_for(1s);
    EXPECT_TRUE(comes_in_time(
        [&] { return running_core_pids().size() == 1 && state() == "Service ready" && is_proxy_on(); }));
}

TEST_F(ServiceModeOfAUser, ItsCoreForgetsWhatWasChosenInAnotherProfile) {
    // Both profiles use the same file and so have a group of the same name. REJECT can therefore
    // appear under profile b just by way of a remembered choice, as a fresh group starts with its
    // first node, DIRECT.
    home.write(
        "profiles.yaml",
        "{current: a, items: [{uid: a, type: local, file: p.yaml}, {uid: b, type: local, file: p.yaml}]}");
    home.write("profiles/p.yaml", "proxy-groups: [{name: Main, type: select, proxies: [DIRECT, REJECT]}]");
    auto const uses = [&](std::string_view node) {
        return eventually(
            [&] { return call("plugin:mihomo|get_group_by_name", {{"groupName", "Main"}})["now"] == node; });
    };
    launch_in_service_mode();
    call("switch_proxy_node", {{"groupName", "Main"}, {"proxyName", "REJECT"}, {"unfix", false}});
    kill(the_service(), SIGKILL);
    ASSERT_TRUE(eventually([] { return running_core_pids().empty(); }));
    call("restart_core");
    call("patch_profiles_config", {{"profiles", Mapping{{"current", "b"}}}});
    EXPECT_TRUE(uses("DIRECT"));
    // The program ends before the service returns, so the switch to profile b reaches the
    // service's core no earlier than with the next launch.
    program.reset();
    start_service_again();
    launch();
    EXPECT_EQ(state(), "Service ready");
    EXPECT_TRUE(uses("DIRECT"));
}

TEST_F(ServiceModeOfAUser, TunModeReturnsToAServiceThatIsBack) {
    launch_in_service_mode();
    kill(the_service(), SIGKILL);
    ASSERT_TRUE(eventually([] { return running_core_pids().empty(); }));
    call("restart_core");
    ASSERT_EQ(state(), "Sidecar unavailable");
    start_service_again();
    ASSERT_TRUE(eventually([] { return query_service_process()->pid > 0; }));
    // Opening the menu makes the program look for the service again. Finding it makes TUN
    // available but leaves the sidecar running; switching TUN on is what moves the core to the
    // service.
    program->shell("open-tray-menu");
    EXPECT_TRUE(eventually([&] { return call("get_runtime_state")["tunCapable"] == true; }));
    EXPECT_EQ(state(), "Sidecar ready");
    call("patch_tolmo_config", {{"payload", Mapping{{"enable_tun_mode", true}}}});
    EXPECT_EQ(state(), "Service ready");
    EXPECT_EQ(call("get_runtime_state")["tunActive"], true);
}

TEST_F(ServiceModeOfAUser, AServiceThatHangsCanBeReplacedAndLeft) {
    launch_in_service_mode();
    for (auto const* command : {"repair_service", "uninstall_service", "install_service"}) {
        // After the uninstall there is no service left to freeze, and the lookup of its pid would
        // throw.
        if (state() == "Service ready") freeze(the_service());
        auto const asked = Clock::now();
        program->call(command);
        // A service that is starting is waited for thirty.
        EXPECT_LT(Clock::now() - asked, 25s * slowness) << command;
        call("restart_core");
    }
    EXPECT_EQ(state(), "Service ready");

    freeze(the_service());
    // The half second of real time lets the quit begin before the program's clock jumps beyond its
    // time limit.
    auto const quit = [&] {
        program->send("exit_app");
        std::this_thread::sleep_for(500ms);
        program->pass(11s);
    };
    // The first quit can't confirm that the core has ended, so the program stays, says so and puts
    // the proxy back. The second one goes through, and no core may be left after it.
    quit();
    EXPECT_THAT(write_json(program->wait_for_event("tolmo://notice-message")), HasSubstr("app_quit"));
    EXPECT_EQ(state(), "Service ready");
    EXPECT_TRUE(eventually([&] { return is_proxy_on(); }));
    quit();
    EXPECT_EQ(program->wait_for_end(), 0);
    EXPECT_FALSE(is_proxy_on());
    EXPECT_TRUE(running_core_pids().empty());
}

TEST_F(ServiceMode, SurvivesOperationsAtOnceAndAKilledService) {
    launch_in_service_mode();
    std::vector<std::uint64_t> calls;
    // Begun without waiting, so that installing, restarting, repairing and reading logs overlap
    // with the reinstall. The order in which they finish is open, so what is checked is that all
    // of them are answered and that a restart leads back to a working state.
    for (auto const* command : {"install_service", "restart_core", "repair_service", "get_brask_logs"})
        calls.push_back(program->begin({{"cmd", command}}));
    EXPECT_EQ(call("reinstall_service"), installed);
    for (auto const id : calls) program->wait_for_answer(id);  // an installation would start it again
    ASSERT_TRUE(eventually([&] {
        return program->ask({{"cmd", "restart_core"}}).mapping()->contains("ok") &&
               state() == "Service ready";
    }));

    kill(the_service(), SIGKILL);
    EXPECT_TRUE(comes_in_time([&] { return state() == "Sidecar unavailable"; }));
    EXPECT_TRUE(eventually([&] { return is_proxy_on(); }));
    EXPECT_EQ(call("repair_service"), installed);
    call("restart_core");
    EXPECT_EQ(state(), "Service ready");
    EXPECT_THAT(running_core_pids(), SizeIs(1));
}

}  // namespace
}  // namespace tolmo
