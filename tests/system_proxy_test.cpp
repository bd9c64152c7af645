// The switch that sends the desktop's traffic through the core, and the ways out that take it back.
#include <gmock/gmock.h>

#include <csignal>

#include "data/json.h"
#include "http/client.h"
#include "http/server.h"
#include "tests/agreement.h"
#include "tests/installed_copy.h"
#include "tests/program_home.h"
#include "tests/running_core.h"
#include "tests/support/eventually.h"
#include "tests/support/test_desktop.h"

namespace tolmo {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;

// The members' order matters: the desktop is built on the home's path, and the program, declared
// after both, is destroyed before the folder and the desktop it uses.
class SystemProxy : public testing::Test {
protected:
    // Compares the desktop, the core and the program after a test, but only while the program
    // still has a pid. A test that ends it checks the desktop itself, and one that leaves the
    // three at odds on purpose sets the flag.
    void TearDown() override {
        if (program && program->pid() && !ends_with_a_fault) expect_agreement(*program);
    }

    // Destroys an earlier program before it starts the next one. Home and desktop stay, so a
    // second call is a later start that meets whatever settings and desktop values the run before
    // has left.
    void start(std::string session = "GNOME") {
        program.emplace(home.path(),
                        DriverOptions{.environment = {{"BRASK_TOLMO_GIO", desktop.breakable_gio_tool()},
                                                      {"XDG_CURRENT_DESKTOP", session}}});
        program->shell("started");
    }
    // Writes the setting before the start, so the proxy is turned on by the start itself and not
    // by a patch. The check of the mode keeps a later "it is off" from passing just because it was
    // never on.
    void start_switched_on() {
        home.write("tolmo.yaml", "enable_system_proxy: true");
        start();
        ASSERT_EQ(desktop.get("mode"), "'manual'");
    }

    void patch(Mapping settings) { program->call("patch_tolmo_config", {{"payload", settings}}); }
    // For a change that has to fail. It returns the failure, so that tests can look at its code,
    // detail and kind.
    Value patch_in_vain(Mapping settings) {
        return program->call_in_vain("patch_tolmo_config", {{"payload", settings}});
    }

    // Asks for the port on each call, so the request reaches the program that runs now, also after
    // a restart.
    http::Reply fetch_pac() {
        auto port = *program->call("get_embedded_server_port").integer<int>();
        return *http::send({.url = fmt::format("http://127.0.0.1:{}/commands/pac", port)}, Wait(5min));
    }
    // Only a refused connection counts as nobody listening. An answer of any status, a timeout or
    // another failure gives true, as the port may still be held. It looks at port 7897 alone, so
    // it says nothing about a core that was moved to 7898.
    static bool core_listens() {
        auto reply = http::send({.url = "http://127.0.0.1:7897/"}, Wait(5min));
        auto const* why = reply ? nullptr : reply.failure().find<http::NoReply>();
        return !why || why->reason != http::NoReply::Reason::refused;
    }
    // The end of a session leaves the program seconds for that. A sanitizer may need more, and the cleanup then follows.
    bool is_off_at_the_end() const {
        auto const is_off = [&] { return desktop.get("mode") == "'none'"; };
        // At normal speed the mode is read just once, right after the program's end, so a proxy
        // that is cleared only later fails the test.
        return slowness > 1 ? eventually(is_off) : is_off();
    }
    std::string log() const { return home.read("logs/latest.log"); }

    ProgramHome home;
    TestDesktop desktop{home.path()};
    std::optional<DrivenProgram> program;
    bool ends_with_a_fault = false;  // in which the desktop, the core and the program needn't agree
};

TEST_F(SystemProxy, SendsAClientThroughTheCoreUntilTheExit) {
    // Port 0 lets the system choose a free one, which the request below takes from site.port().
    http::Server site(*http::Listener::tcp("127.0.0.1", 0),
                      [](auto&, auto&) { return http::Answer{.body = "hi"}; });
    start();
    patch({{"enable_system_proxy", true}});
    EXPECT_EQ(desktop.get("mode"), "'manual'");
    EXPECT_EQ(desktop.get("http port"), "7897");
    EXPECT_THAT(desktop.get("ignore-hosts"), HasSubstr("'10.0.0.0/8'"));
    auto host = desktop.get("http host");
    std::erase(host, '\'');
    // Host and port both come from the desktop, so "hi" arrives only if what the desktop holds
    // leads to a listening core that passes the request on to the site.
    EXPECT_EQ(desktop.run("curl", {"-sS", "--proxy", host + ":" + desktop.get("http port"),
                                   fmt::format("http://127.0.0.1:{}/", site.port())}),
              "hi");

    auto const fixed = program->call("get_sys_proxy");
    EXPECT_EQ(fixed["enable"], true);
    EXPECT_EQ(fixed["server"], "127.0.0.1:7897");
    // The length stands for the whole default list: an entry that is lost, added or cut changes
    // it.
    EXPECT_EQ(fixed["bypass"].text()->str().size(), 222);
    EXPECT_EQ(write_json(program->call("get_auto_proxy")), R"({"enable":false,"url":""})");
    // Changed behind the program's back. The answer has to come from the desktop and not from the
    // settings, with the list ['a', 'b'] joined to the single text a;b.
    desktop.set("ignore-hosts", "['a', 'b']");
    EXPECT_EQ(program->call("get_sys_proxy")["bypass"], "a;b");

    program->call("exit_app");
    EXPECT_EQ(program->wait_for_end(), 0);
    EXPECT_EQ(desktop.get("mode"), "'none'");
    EXPECT_FALSE(core_listens());
    // The exit takes the proxy from the desktop but leaves the setting on, which is what lets the
    // next start turn it on again.
    EXPECT_EQ(home.document("tolmo.yaml")["enable_system_proxy"], true);
}

TEST_F(SystemProxy, FollowsOnKde) {
    start("KDE");
    patch({{"enable_system_proxy", true}, {"use_default_bypass", false}, {"system_proxy_bypass", "a;10.*"}});
    EXPECT_EQ(desktop.kde("ProxyType"), "1");
    EXPECT_EQ(desktop.kde("NoProxyFor"), "a,10.0.0.0/8");
    EXPECT_EQ(program->end(), 0);
    EXPECT_EQ(desktop.kde("ProxyType"), "0");
}

TEST_F(SystemProxy, ServesItsPacScriptOnTheLoopbackAddress) {
    start();
    // The script can be fetched before the proxy is switched on, and without content of the user's
    // own it names the core's port both as an HTTP and as a SOCKS5 proxy.
    EXPECT_THAT(fetch_pac().body, HasSubstr("PROXY 127.0.0.1:7897; SOCKS5 127.0.0.1:7897; DIRECT;"));
    // The proxy's host is set to another address, yet curl reaches the script below, so the
    // script's URL doesn't follow that setting. The content tries two placeholders without a gap
    // and a lone percent sign: each placeholder becomes 7897 and the rest stays, which gives
    // "78977897 %".
    patch({{"enable_system_proxy", true},
           {"proxy_auto_config", true},
           {"proxy_host", "192.168.0.2"},
           {"pac_file_content", "%mixed-port%%mixed-port% %"}});
    auto const url = program->call("get_auto_proxy")["url"].text()->str();
    EXPECT_EQ(desktop.get("mode"), "'auto'");
    EXPECT_EQ(desktop.get("autoconfig-url"), "'" + url + "'");
    EXPECT_EQ(desktop.run("curl", {"-sS", "-w", " %{content_type}", url}),
              "78977897 % application/x-ns-proxy-autoconfig");
    // A web page whose own name leads to the loopback address would send that name as the Host.
    // Under such a name the script isn't given out.
    EXPECT_EQ(desktop.run("curl", {"-sS", "-w", "%{http_code}", "-H", "Host: a.page.example", url}), "404");
    // The desktop uses either a script or a fixed proxy, so while the script is on, the fixed one
    // is reported as off.
    EXPECT_EQ(program->call("get_sys_proxy")["enable"], false);
}

TEST_F(SystemProxy, IsPutBackByTheGuardOnlyWhileThatIsOn) {
    start_switched_on();
    patch({{"enable_proxy_guard", true}, {"proxy_guard_duration", 1}});
    desktop.set("mode", "'none'");
    EXPECT_TRUE(eventually([&] { return desktop.get("mode") == "'manual'"; }));

    // Without the guard, a proxy that was turned off from outside has to stay off, even after far
    // more than the guard's interval.
    patch({{"enable_proxy_guard", false}});
    desktop.set("mode", "'none'");
    program->pass(60s);
    EXPECT_EQ(program->call("get_sys_proxy")["enable"], false);

    // The other way round: the guard is on, with an interval of 0, but the switch is off. The
    // guard may restore only what the switch asks for, so the mode stays 'none'.
    patch({{"enable_proxy_guard", true}, {"proxy_guard_duration", 0}});
    patch({{"enable_system_proxy", false}});
    program->pass(60s);
    EXPECT_EQ(program->call("get_sys_proxy")["enable"], false);
    EXPECT_EQ(desktop.get("mode"), "'none'");
}

TEST_F(SystemProxy, CannotBeSwitchedOnWithoutACore) {
    // A core that answers the version request with 500 never counts as ready, so there is nothing
    // the desktop could be pointed at.
    home.plan_core("answers: [{request: GET /version, status: 500}]");
    start();
    desktop.set("mode", "'auto'");  // the user's own
    ends_with_a_fault = true;
    // The whole text of the file is kept, since a refused change must leave no trace in it, not
    // even the new value of the switch.
    auto const settings = home.read("tolmo.yaml");
    auto const failure = patch_in_vain({{"enable_system_proxy", true}});
    EXPECT_THAT(failure["detail"].text()->str(),
                HasSubstr("cannot apply system proxy before core readiness"));
    EXPECT_EQ(failure["operation"], "systemProxyEnable");
    EXPECT_EQ(failure["code"], "SYSPROXY_CORE_NOT_READY");
    EXPECT_EQ(home.read("tolmo.yaml"), settings);
    EXPECT_EQ(desktop.get("mode"), "'auto'");
    EXPECT_EQ(fetch_pac().status, 503);

    // With the window closed, the page can't show the failure, so the click in the tray has to be
    // answered with a notification.
    program->shell("close-window");
    program->shell("tray-click", {{"item", "tray_system_proxy"}});
    EXPECT_THAT(write_json(program->wait_for_act("notification")), HasSubstr("core isn't running"));
}

TEST_F(SystemProxy, AFailedChangeLeavesTheDesktopAsTheSettingsSay) {
    start_switched_on();
    // The fourth argument of a write is the value. Only the write whose value contains "refused"
    // fails, so other writes of the same change, such as the one for the host, can go through
    // before or after it.
    desktop.break_gsettings(R"(case "$4" in *refused*) exit 1;; esac)");
    auto const failure = patch_in_vain({{"proxy_host", "127.0.0.2"}, {"system_proxy_bypass", "refused"}});
    EXPECT_THAT(failure["detail"].text()->str(), HasSubstr("left partly applied"));
    EXPECT_EQ(failure["fault"]["kind"], "proxyNotWritten");
    EXPECT_EQ(desktop.get("mode"), "'manual'");
    EXPECT_EQ(desktop.get("http host"), "'127.0.0.1'");
    EXPECT_EQ(program->call("get_pending_failures"), Value(List()));

    // The effects succeed, and then the settings can't be saved.
    auto const file = home / "tolmo.yaml";
    // A snippet that doesn't exit lets the call go on to the desktop. The first call puts a folder
    // in the place of the settings file, so the save that follows can't succeed. Later calls find
    // no file there and change nothing.
    desktop.break_gsettings(fmt::format("[ -f {0} ] && rm {0} && mkdir {0}", file.string()));
    // Two effects in one change, as both have to be undone: the proxy comes back, and the
    // autostart entry is gone again.
    patch_in_vain({{"enable_system_proxy", false}, {"enable_auto_launch", true}});
    EXPECT_EQ(desktop.get("mode"), "'manual'");
    EXPECT_TRUE(is_missing(home.path() / ".config/autostart/brask-tolmo.desktop"));
}

// Not before the next change.
TEST_F(SystemProxy, ThatTheDesktopRefusesIsWrittenOnceItCanBe) {
    // Tells whether the failed write still waits to be made good. It has to stay true while the
    // desktop refuses and turn false once a write has succeeded.
    auto const is_told = [&] {
        return write_json(program->call("get_pending_failures")).contains("systemProxyRestore");
    };
    for (std::string const session : {"GNOME", "KDE"}) {
        SCOPED_TRACE(session);
        home.write("tolmo.yaml", "enable_system_proxy: true");
        start(session);
        desktop.break_gsettings("exit 1");
        // The patch itself succeeds although each call to the desktop fails: the core moves to the
        // new port, and the desktop's part is left among the pending failures.
        patch({{"tolmo_mixed_port", 7898}});
        EXPECT_TRUE(is_told());
        EXPECT_EQ(program->call("get_runtime_state")["systemProxyActive"], false);
        // Time passes while the desktop still refuses, so an attempt that fails in between must
        // not be the last one.
        program->pass(10s);
        desktop.break_gsettings("");
        program->pass(60s);
        EXPECT_TRUE(eventually([&] { return desktop.get("http port") == "7898" && !is_told(); }));
        expect_agreement(*program);

        // The same after the core's end, with nothing to point at any more.
        desktop.break_gsettings("[ $1 = set ] && exit 1");
        // The last start in the journal belongs to the core that runs now, since each restart adds
        // an entry. SIGKILL leaves it no chance to end in order.
        kill(*core_journal(home.path(), "start").back()["pid"].integer<pid_t>(), SIGKILL);
        ASSERT_TRUE(eventually(is_told));
        desktop.break_gsettings("");
        program->pass(60s);
        EXPECT_TRUE(eventually([&] { return desktop.get("mode") == "'none'" && !is_told(); }));
        // Back to the first port, so that 7898 is a real change in the next round too.
        patch({{"tolmo_mixed_port", 7897}});
    }
}

TEST_F(SystemProxy, ToggledByAKeyClosesConnectionsOnlyOnTheWayOffAndReportsOnlySuccess) {
    home.write("tolmo.yaml", R"({auto_close_connection: true, hotkeys: ["toggle_system_proxy,Alt+S"]})");
    start();
    // Counts the DELETE requests that the core has received, which is how the program closes
    // connections.
    auto closings = [&] {
        return std::ranges::count_if(core_journal(home.path(), "request"), [](Value const& request) {
            return request["method"] == Value("DELETE");
        });
    };
    desktop.break_gsettings("[ $1 = set ] && exit 1");
    program->shell("press-key", {{"key", "Alt+S"}});
    ASSERT_TRUE(
        eventually([&] { return log().contains("toggle system proxy failed: brask-tolmo-gio failed"); }));
    EXPECT_EQ(program->shell("state")["notifications"],
              Value(List()));  // the page is shown, and has a banner
    EXPECT_TRUE(eventually(
        [&] { return write_json(program->call("get_pending_failures")).contains("systemProxyEnable"); }));

    desktop.break_gsettings("");
    // The first press turns the proxy on and closes nothing, the second turns it off and closes
    // once. The failed press before them mustn't have flipped the switch, or the two modes would
    // come in the opposite order.
    for (auto [mode, closed] : {std::pair("'manual'", 0), std::pair("'none'", 1)}) {
        program->shell("press-key", {{"key", "Alt+S"}});
        // Mode and count are read right after the notification without polling, so success may be
        // reported only when the desktop is written and the connections are closed.
        program->wait_for_act("notification");
        EXPECT_EQ(desktop.get("mode"), mode);
        EXPECT_EQ(closings(), closed);
    }
}

TEST_F(SystemProxy, ThatAToggleLeavesOnWithoutACoreIsReportedWhileTheWindowIsHidden) {
    home.write("tolmo.yaml", R"(hotkeys: ["toggle_system_proxy,Alt+S"])");
    start();
    program->shell("close-window");
    // The core dies while the proxy is turned on, and the proxy then can't be turned off.
    auto const core = *core_journal(home.path(), "start").back()["pid"].integer<int>();
    // A write with "manual" in it kills the core, gives the program two seconds to notice, and
    // then still goes through. A write with "none" fails. So the desktop ends up on, with no core
    // behind it and no way back.
    desktop.break_gsettings(
        fmt::format(R"(case "$*" in set*manual*) kill -9 {}; sleep 2;; set*none*) exit 1;; esac)", core));
    program->shell("press-key", {{"key", "Alt+S"}});
    EXPECT_THAT(write_json(program->wait_for_act("notification")), HasSubstr("could not be set"));
    EXPECT_THAT(write_json(program->call("get_pending_failures")), HasSubstr("SYSPROXY_SYSTEM_CALL_FAILED"));

    // The switch is off and no core runs, but the quit still turns the proxy off.
    ASSERT_TRUE(eventually([&] { return log().contains("clear the system proxy after the core ended"); }));
    ASSERT_EQ(desktop.get("mode"), "'manual'");
    // The desktop accepts writes again, so the quit can do what the toggle and the cleanup after
    // the core's end could not.
    desktop.break_gsettings("");
    EXPECT_EQ(program->end(), 0);
    EXPECT_EQ(desktop.get("mode"), "'none'");
}

// The tray shows what holds, while the ticks in its menu show the settings.
TEST_F(SystemProxy, ThatEndsWhileTheWindowIsHiddenIsToldOnce) {
    start_switched_on();
    // Polls, because the tray follows a change of the core or the desktop with some delay.
    auto tray_says = [&](std::string_view icon, std::string_view tooltip) {
        return eventually([&] {
            auto const tray = program->shell("state")["tray"];
            return tray["icon"] == Value(icon) && tray["tooltip"].text()->view().contains(tooltip);
        });
    };
    auto next_notification = [&] { return write_json(program->wait_for_act("notification")["body"]); };
    auto click = [&](std::string_view item = "tray_system_proxy") {
        program->pass(1s);
        program->shell("tray-click", {{"item", item}});
    };
    EXPECT_TRUE(tray_says("sysproxy", "System Proxy: on"));
    program->shell("close-window");

    kill(*core_journal(home.path(), "start").back()["pid"].integer<pid_t>(), SIGKILL);
    EXPECT_THAT(next_notification(), HasSubstr("everything now connects directly"));
    EXPECT_TRUE(tray_says("common", "System Proxy: off"));
    // The core's death turns the proxy off in the desktop but not in the settings, so the tick
    // stays while the icon and the tooltip already say off.
    EXPECT_THAT(write_json(program->shell("state")["tray"]["menu"]),
                HasSubstr(R"("text":"System Proxy","enabled":true,"checked":true)"));
    click("tray_global_mode");
    EXPECT_THAT(next_notification(), HasSubstr("core isn't running"));

    // The switch is still on, so the new core gets the desktop's traffic back without a click.
    program->call("restart_core");
    EXPECT_TRUE(tray_says("sysproxy", "System Proxy: on"));
    auto const before = Clock::now();
    desktop.set("mode", "'none'");
    EXPECT_THAT(next_notification(), HasSubstr("no longer uses Nimbro"));
    EXPECT_LT(Clock::now() - before, 10s * slowness);  // the guard's interval is thirty
    EXPECT_TRUE(tray_says("common", "System Proxy: off"));

    click();  // brings it back, since the tick has gone too
    EXPECT_TRUE(tray_says("sysproxy", "System Proxy: on"));
    click();
    // Waits until the switch is saved as off. Only then does the next click surely mean turning it
    // on, which is the write that has to fail.
    EXPECT_TRUE(
        eventually([&] { return program->call("get_tolmo_config")["enable_system_proxy"] == false; }));
    desktop.break_gsettings("[ $1 = set ] && exit 1");
    click();
    EXPECT_THAT(next_notification(), HasSubstr("could not be set"));
    // The four are those read above: the core's death, the mode that needs a core, the proxy lost
    // from outside and the refused write. The restart and the two clicks that worked have told
    // nothing.
    EXPECT_EQ(program->shell("state")["notifications"].list()->size(), 4u);
}

TEST_F(SystemProxy, ThatIsOffCannotCallOffAQuit) {
    start();
    // Reads fail as well as writes, so the program can't even learn the desktop's state. With the
    // switch off that is no reason to stay, whereas a proxy of ours that can't be cleared does
    // call off a first quit.
    desktop.break_gsettings("exit 1");
    EXPECT_EQ(program->end(), 0);
}

TEST_F(SystemProxy, IsOffAfterEverySignalThatEndsTheSession) {
    // Each round starts a new program with the proxy on, so each signal has to clear it by itself.
    for (int signal : {SIGTERM, SIGINT, SIGHUP}) {
        start_switched_on();
        auto const before = Clock::now();
        ::kill(program->pid(), signal);
        EXPECT_EQ(program->wait_for_end(), 0);
        EXPECT_LT(Clock::now() - before, 8s * slowness);
        EXPECT_TRUE(is_off_at_the_end());
        // The core may take a moment longer than the program to end, so its port is polled.
        EXPECT_TRUE(eventually([] { return !core_listens(); }));
        // Shows that the signal led through the program's own exit and didn't just cut it down.
        EXPECT_THAT(log(), HasSubstr("Application exited\n"));
    }
}

TEST_F(SystemProxy, IsOffWhenTheSessionEndsDuringAQuitThatHangs) {
    start_switched_on();
    auto const mark = home.path() / "stalled";
    // The folder can be made only once. The call of the quit therefore hangs, while those made
    // after the signal find the folder there, skip the sleep and reach the desktop.
    desktop.break_gsettings(fmt::format("mkdir {} && sleep 1000", mark.string()));  // only the first call
    program->send("exit_app");
    // The folder's appearance means that the quit is now stuck in its call to the desktop, so the
    // signal surely arrives in the middle of it.
    ASSERT_TRUE(eventually([&] { return exists(mark); }));
    ::kill(program->pid(), SIGTERM);
    EXPECT_EQ(program->wait_for_end(), 0);
    EXPECT_TRUE(is_off_at_the_end());
}

TEST_F(SystemProxy, IsOffWhenTheSessionEndsDuringTheCoresStart) {
    start_switched_on();
    program->kill();
    EXPECT_TRUE(eventually([&] { return desktop.get("mode") == "'none'"; }));
    desktop.set("mode", "'manual'");  // as if the cleanup had been killed too
    // The core takes the version request but never answers, which keeps the next start waiting for
    // it.
    home.plan_core("answers: [{request: GET /version, silent: true}]");
    // The journal also holds the requests of the earlier run. Without this count they would be
    // taken for those of the new core, and the signal would come too early.
    auto const earlier = core_journal(home.path(), "request").size();
    // Built directly and not through start(), which would wait until the program has started. The
    // signal has to come before that.
    program.emplace(home.path());
    ASSERT_TRUE(eventually([&] { return core_journal(home.path(), "request").size() > earlier; }));
    ::kill(program->pid(), SIGTERM);
    EXPECT_EQ(program->wait_for_end(), 0);
    EXPECT_TRUE(is_off_at_the_end());
    EXPECT_TRUE(eventually([] { return !core_listens(); }));
}

TEST_F(SystemProxy, IsOffSoonAfterAKillUnlessTheProgramStartsAnew) {
    start_switched_on();
    program->kill();
    EXPECT_TRUE(eventually([&] { return desktop.get("mode") == "'none'"; }));

    start_switched_on();
    // The value is compared with its quotes, as 'none' is written with them. Only that write is
    // delayed, so the next start can set 'manual' while the old run's cleanup is still under way.
    desktop.break_gsettings("[ $1 = set ] && [ \"$4\" = \"'none'\" ] && sleep 2");  // the cleanup's write
    program->kill();
    start_switched_on();
    // Longer than the two seconds of delay, so a late write of 'none' would have landed by now and
    // would show.
    sleep_for(3s, Wait());
    EXPECT_EQ(desktop.get("mode"), "'manual'");

    // Also if the desktop refuses it for longer than that start waits.
    desktop.break_gsettings("[ $1 = set ] && [ \"$4\" = \"'none'\" ] && exit 1");
    program->kill();
    start_switched_on();
    desktop.break_gsettings("");
    sleep_for(3s, Wait());
    EXPECT_EQ(desktop.get("mode"), "'manual'");
}

TEST_F(SystemProxy, IsOffAfterAKillAlsoIfTheProgramsFolderHasBeenDeleted) {
    home.write("tolmo.yaml", "enable_system_proxy: true");
    InstalledCopy const installed;
    program.emplace(home.path(), DriverOptions{.command = {installed.driver()}});
    program->shell("started");
    ASSERT_EQ(desktop.get("mode"), "'manual'");
    // The folder goes while the program still runs, so whatever clears the proxy after the kill
    // can't be loaded from there at that moment.
    remove_all(installed.path());
    program->kill();
    EXPECT_TRUE(eventually([&] { return desktop.get("mode") == "'none'"; }));
}

TEST_F(SystemProxy, LeftOnByAKilledRunIsOffOnceNoCoreStartsAndAfterAQuit) {
    start_switched_on();
    program->kill();
    // The setting still asks for the proxy, but the next core never becomes ready, so the start
    // has to leave the desktop off.
    home.plan_core("answers: [{request: GET /version, status: 500}]");
    start();
    EXPECT_EQ(desktop.get("mode"), "'none'");
    // Puts back the mode alone. Host and port still name the core's address, so the quit takes the
    // proxy for the program's own and clears it.
    desktop.set("mode", "'manual'");
    EXPECT_EQ(program->end(), 0);
    EXPECT_EQ(desktop.get("mode"), "'none'");
}

TEST_F(SystemProxy, OfAnotherProgramOutlastsAQuitAndAKill) {
    for (bool const quits : {true, false}) {
        start_switched_on();
        // The mode stays 'manual' and only the port differs from the core's 7897. That alone makes
        // it somebody else's proxy, which neither the quit nor the cleanup after a kill may turn
        // off.
        desktop.set("http port", "8080");
        if (quits)
            program->end();
        else
            program->kill();
        EXPECT_TRUE(eventually([] { return !core_listens(); }));
        sleep_for(quits ? 0s : 1s, Wait());  // the cleanup begins after the kill
        EXPECT_EQ(desktop.get("mode"), "'manual'") << quits;
    }
}

TEST_F(SystemProxy, LeadsNowhereWithoutACoreAndBackToTheNextOneWhereTheUserHasNotTakenItAway) {
    ends_with_a_fault = true;  // one of Plasma's two settings differs from the other
    home.write("tolmo.yaml", "enable_system_proxy: true");
    start("KDE");
    auto const is_active = [&] { return program->call("get_runtime_state")["systemProxyActive"] == true; };
    auto const plasma = [&](std::string const& key, std::string const& value) {
        desktop.run("kwriteconfig5",
                    {"--file", "kioslaverc", "--group", "Proxy Settings", "--key", key, value});
    };
    // Kills the core, waits until both desktops are off and brings up another core. The mode and
    // Plasma's type are joined to one text, 'none'0, so that both must hold at the same moment.
    // The user's own list of ignored hosts has to survive the way off and on.
    auto const replace_core = [&] {
        kill(*core_journal(home.path(), "start").back()["pid"].integer<pid_t>(), SIGKILL);
        EXPECT_TRUE(eventually([&] { return desktop.get("mode") + desktop.kde("ProxyType") == "'none'0"; }));
        program->call("restart_core");
        EXPECT_EQ(desktop.get("mode"), "'manual'");
        EXPECT_EQ(desktop.get("ignore-hosts"), "['intranet']");
    };
    desktop.set("ignore-hosts", "['intranet']");
    plasma("NoProxyFor", "intranet");
    sleep_for(500ms, Wait());  // past a look at them
    EXPECT_TRUE(is_active());
    replace_core();
    EXPECT_EQ(desktop.kde("ProxyType") + desktop.kde("NoProxyFor"), "1intranet");

    // Turned off in Plasma only. That suffices for the proxy to count as inactive, and after the
    // next core Plasma's half stays off while the other half comes back.
    plasma("ProxyType", "0");
    EXPECT_TRUE(eventually([&] { return !is_active(); }));
    replace_core();
    EXPECT_EQ(desktop.kde("ProxyType"), "0");
    EXPECT_EQ(program->call("get_runtime_state")["systemProxyTakenAway"], true);
    // The setting has been on all along, but asking for it again is a new wish of the user and
    // lifts the note that the proxy was taken away.
    patch({{"enable_system_proxy", true}});
    EXPECT_EQ(desktop.kde("ProxyType"), "1");
}

TEST_F(SystemProxy, OfTheUserIsLeftAloneWhileTheSwitchIsOff) {
    ends_with_a_fault = true;
    start_switched_on();
    patch({{"enable_system_proxy", false}});
    desktop.set("mode", "'manual'");  // at the core's port, but by hand
    program->call("restart_core");
    // Host and port match the core's, so only the switch, which is off, tells that this proxy
    // isn't the program's to clear.
    program->end();
    EXPECT_EQ(desktop.get("mode"), "'manual'");

    desktop.set("http host", "'proxy.company.example'");
    desktop.set("http port", "8080");
    desktop.set("mode", "'manual'");
    start();
    // A change to a proxy setting is saved while the switch is off, but must not write to a
    // desktop that holds the user's own proxy.
    patch({{"system_proxy_bypass", "a"}});
    program->call("restart_core");
    EXPECT_EQ(desktop.get("mode"), "'manual'");
    patch({{"enable_system_proxy", true}});
    EXPECT_EQ(desktop.get("http port"), "7897");
    // Turning the switch on has replaced the company's proxy, and turning it off leaves none. The
    // earlier values aren't brought back.
    patch({{"enable_system_proxy", false}});
    EXPECT_EQ(desktop.get("mode"), "'none'");
}

TEST_F(SystemProxy, OfASilentDesktopHoldsUpAStartOnceAndNoOtherSetting) {
    home.write("tolmo.yaml", "enable_system_proxy: true");
    // Each call to the desktop now hangs, so only the program's own limit on waiting ends it.
    desktop.break_gsettings("sleep 1000");
    auto const duration = [](auto const& act) {
        auto const before = Clock::now();
        act();
        return Clock::now() - before;
    };
    // Two waits of three seconds fit into the eight, a third doesn't.
    EXPECT_LT(duration([&] { start(); }), 8s * slowness);
    // Each question to the desktop would take three.
    EXPECT_LT(duration([&] { patch({{"theme_mode", "dark"}}); }), 2500ms * slowness);
    EXPECT_LT(duration([&] { patch({{"tolmo_mixed_port", 7898}}); }), 2500ms * slowness);
    desktop.break_gsettings("");
    // The write that was put off comes due with time, so each look lets ten more seconds pass
    // before it asks the desktop.
    EXPECT_TRUE(eventually([&] {
        program->pass(10s);
        return desktop.get("http port") == "7898" && desktop.get("mode") == "'manual'";
    }));
}

TEST_F(SystemProxy, ThatCannotBeClearedCallsOffOnlyOneQuitOrRestart) {
    for (std::string act : {"quit", "restart"}) {
        start_switched_on();
        // The write reports success but stores nothing, so the failure shows only when the program
        // reads the value back.
        desktop.break_gsettings("[ $1 = set ] && exit 0");  // as without a session bus
        program->shell("close-window", {{"window", "main"}});
        program->call(act == "quit" ? "exit_app" : "restart_app");
        auto const notice = write_json(program->wait_for_event("tolmo://notice-message"));
        EXPECT_THAT(notice, HasSubstr("app_" + act + "::core_stop_failed"));
        EXPECT_THAT(notice, HasSubstr("did not store"));
        EXPECT_THAT(write_json(program->wait_for_act("notification")), HasSubstr("did not exit"));
        // The quit was called off as a whole: the program still serves its script, and its core is
        // ready, or the status would be 503.
        EXPECT_EQ(fetch_pac().status, 200);
        // Core and desktop agree again, so nothing is left to be told.
        EXPECT_EQ(program->call("get_pending_failures"), Value(List()));

        // The second try goes through although the proxy is still on, so a desktop that stores
        // nothing can't keep the program alive for good.
        program->send("exit_app");
        EXPECT_EQ(program->wait_for_end(), 0);
        EXPECT_EQ(desktop.get("mode"), "'manual'");
        // The program has ended by now, and the proxy is still cleared as soon as the desktop
        // stores values again.
        desktop.break_gsettings("");
        EXPECT_TRUE(eventually([&] { return desktop.get("mode") == "'none'"; }));
    }
    EXPECT_THAT(log(), HasSubstr("(attempt 2/3); retrying"));
    EXPECT_THAT(log(), Not(HasSubstr("(attempt 3/3)")));
}

// Browsers go past a port that has refused them until they read the script again, and that takes another address.
TEST_F(SystemProxy, GivesItsPacScriptANewAddressWheneverThePortHasBeenClosedOrTheScriptChanges) {
    start();
    patch({{"enable_system_proxy", true}, {"proxy_auto_config", true}});
    std::set<std::string> addresses;
    // The insertion succeeds only for an address not seen before, so going back to one from
    // several changes ago fails as well. It polls, since the new address can come a little later
    // than the change.
    auto const is_new = [&] {
        return eventually([&] {
            auto const proxy = program->call("get_auto_proxy");
            return proxy["enable"] == Value(true) && addresses.insert(proxy["url"].text()->str()).second;
        });
    };
    EXPECT_TRUE(is_new());
    program->call("restart_core");
    EXPECT_TRUE(is_new());
    patch({{"tolmo_mixed_port", 7898}});
    EXPECT_TRUE(is_new());
    patch({{"pac_file_content", "%mixed-port%"}});
    EXPECT_TRUE(is_new());
    EXPECT_EQ(fetch_pac().body, "7898");
    // Counted before the restart, so that the comparison at the end proves that another core was
    // started and the port was closed in between.
    auto const starts = core_journal(home.path(), "start").size();
    program->send("restart_app");
    program->wait_for_act("restart");
    program->shell("started");
    EXPECT_TRUE(is_new());
    EXPECT_EQ(fetch_pac().status, 200);
    EXPECT_GT(core_journal(home.path(), "start").size(), starts);

    // It is known as ours all the same.
    program->kill();
    EXPECT_TRUE(eventually([&] { return desktop.get("mode") == "'none'"; }));
}

TEST_F(SystemProxy, ThatWasTurnedOffInTheDesktopStaysOffUntilOneClickOrTheNextStart) {
    start_switched_on();
    auto const is_ticked = [&] {
        return write_json(program->shell("state")["tray"]["menu"])
            .contains(R"("text":"System Proxy","enabled":true,"checked":true)");
    };
    // Turns the proxy off from outside and waits until the program has noted it and the tick is
    // gone. Going on sooner could mean that a reload or a restart finds the note not yet made.
    auto const turn_off = [&] {
        desktop.set("mode", "'none'");
        return eventually([&] {
            return program->call("get_runtime_state")["systemProxyTakenAway"] == true && !is_ticked();
        });
    };
    EXPECT_TRUE(turn_off());
    program->call("patch_brask_config",
                  {{"payload", Mapping{{"ipv6", false}}}});  // a reload, as after an update
    EXPECT_EQ(desktop.get("mode"), "'none'");
    program->call("restart_core");  // as some updates do
    EXPECT_EQ(desktop.get("mode"), "'none'");
    // The tick is gone, so a single click means on. If it had stayed, the first click would only
    // have turned the switch off.
    program->shell("tray-click", {{"item", "tray_system_proxy"}});
    EXPECT_TRUE(eventually([&] { return desktop.get("mode") == "'manual'" && is_ticked(); }));

    EXPECT_TRUE(turn_off());
    // No settings are written between the end and the start. The switch is still on in the file,
    // and the note that the proxy was taken away doesn't outlive the run.
    program->end();
    start();
    EXPECT_EQ(desktop.get("mode"), "'manual'");
}

TEST_F(SystemProxy, ThatManyProgramsIgnoreIsToldAsThat) {
    start("sway");
    program->shell("close-window");
    program->shell("tray-click", {{"item", "tray_system_proxy"}});
    EXPECT_THAT(write_json(program->wait_for_act("notification")), HasSubstr("ignore the system proxy"));
    // The switch is on, but the icon stays the common one, because this desktop's programs may not
    // follow the setting. The tooltip gives both facts.
    EXPECT_TRUE(eventually([&] {
        auto const tray = program->shell("state")["tray"];
        return tray["icon"] == "common" && tray["tooltip"].text()->str().contains("on\nTUN: off") &&
               tray["tooltip"].text()->str().contains("ignore the system proxy");
    }));
    // The next notification has to be the one about the lost proxy, so neither the restart nor
    // switching on again may repeat the hint.
    program->call("restart_core");
    patch({{"enable_system_proxy", false}});
    patch({{"enable_system_proxy", true}});
    desktop.set("mode", "'none'");
    EXPECT_THAT(write_json(program->wait_for_act("notification")), HasSubstr("no longer uses Nimbro"));
    ends_with_a_fault = true;
}

}  // namespace
}  // namespace tolmo
