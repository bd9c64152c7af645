// The program outside its page: the tray, the hotkeys and lightweight mode.
#include <csignal>
#include <source_location>

#include <gmock/gmock.h>

#include "base/base64.h"
#include "data/json.h"
#include "http/client.h"
#include "tests/program_home.h"
#include "tests/running_core.h"
#include "tests/support/core_processes.h"
#include "tests/support/eventually.h"
#include "tests/support/own_machine.h"
#include "tests/support/web_servers.h"

namespace tolmo {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

// Searches the menu depth first and returns a copy of the first item with this id, or null if
// there is none. An item without a submenu has no list under "items", which ends the descent. Ids
// can occur twice, and then the earlier one in the menu wins.
Value find_item(Value const& items, std::string_view id) {
    if (!items.list()) return {};
    for (auto const& item : *items.list()) {
        if (item["id"] == Value(id)) return item;
        if (auto found = find_item(item["items"], id); !found.is_null()) return found;
    }
    return {};
}

// The program is created by `start`, not with the fixture, so a test can first change the files in
// `home` or plan how the core behaves. `home` is declared before `program` and therefore outlives
// it.
class DesktopTest : public testing::Test {
protected:
    DesktopTest() {
        home.write("profiles.yaml", R"(
current: L1
items: [{uid: L1, type: local, name: Home, file: L1.yaml}, {uid: L2, type: local, name: Work, file: L2.yaml}]
)");
        // The names are chosen to collide: group A with node B_x and group A_B with node x both
        // give the item id "proxy_A_B_x". Code that took group and node from the id alone would
        // pick wrongly.
        home.write("profiles/L1.yaml", R"(
proxies: [{name: x, type: socks5, server: a, port: 1}, {name: B_x, type: socks5, server: a, port: 1}]
proxy-groups: [{name: A_B, type: select, proxies: [DIRECT, x]}, {name: A, type: select, proxies: [DIRECT, B_x]}]
)");
        home.write("profiles/L2.yaml", "proxy-groups: [{name: Office, type: select, proxies: [DIRECT]}]");
    }

    // The language is fixed because the tests compare labels. On a second call, `emplace` destroys
    // the former program before it creates the new one, but the settings are written before that.
    void start(std::string_view settings = "") {
        home.write("tolmo.yaml", fmt::format("language: en\n{}", settings));
        program.emplace(home.path());
        program->shell("started");
    }

    // Throws, and so ends the test, if it takes too long.
    static void until(std::function<bool()> const& holds,
                      std::source_location at = std::source_location::current()) {
        // The default argument is evaluated where `until` is called, so the message names the line
        // in the test and not this one.
        if (!eventually(holds)) throw std::runtime_error(fmt::format("line {} waits in vain", at.line()));
    }

    Value state(std::string_view part) { return program->shell("state")[part]; }
    Value item(std::string_view id) { return find_item(state("tray")["menu"], id); }
    bool is_checked(std::string_view id) { return item(id)["checked"] == Value(true); }
    std::string tooltip() { return state("tray")["tooltip"].text()->str(); }
    bool has_window() { return !state("windows").list()->empty(); }
    // A window that exists but has lost the focus doesn't count as up. The check for emptiness
    // must come first, as the second part reads the first window.
    bool window_is_up() {
        auto const windows = state("windows");
        return !windows.list()->empty() && (*windows.list())[0]["focused"] == Value(true);
    }
    Value node_of(std::string_view group) {
        return program->call("plugin:mihomo|get_group_by_name", {{"groupName", group}})["now"];
    }

    // Past the program, like what the core does by itself.
    void order_core(std::string_view path, std::string_view body = "") {
        // Goes through the core's own socket, so the program doesn't see the request and has to
        // notice the change by other means. The host in the address is a formality.
        auto const done = http::send({.method = "PUT",
                                      .url = fmt::format("http://localhost{}", path),
                                      .body = std::string(body),
                                      .socket = home.path() / "run/brask-tolmo/core.sock"},
                                     Wait(5min));
        ASSERT_TRUE(done && done->status == 204);
    }

    void patch(Mapping settings) { program->call("patch_tolmo_config", {{"payload", std::move(settings)}}); }
    std::string refused_patch(Mapping settings) {
        return write_json(program->call_in_vain("patch_tolmo_config", {{"payload", std::move(settings)}}));
    }
    // These leave the rate limits behind first. Without an item, it is a click on the icon.
    void click(std::string_view id = "", std::string_view within = "") {
        pass_limits();
        // "in" names the submenu, which is needed where two items share an id.
        program->shell("tray-click", {{"item", id}, {"in", within}});
    }
    // Returns the body of the notification that confirms the key.
    Value press(std::string_view key) {
        // Waits for the next notification, so it suits only keys that confirm something. For a key
        // that should stay silent, tests send "press-key" themselves.
        pass_limits();
        program->shell("press-key", {{"key", key}});
        return program->wait_for_act("notification")["body"];
    }
    // Moves the program's clock on instead of sleeping.
    void pass_limits() { program->shell("pass", {{"seconds", 0.63}}); }
    // Returns once the window has lost its place in front, so that what follows can't mistake the
    // old state for a window shown again.
    void close_window() {
        program->shell("close-window");
        until([&] { return !window_is_up(); });
    }

    ProgramHome home;
    std::optional<DrivenProgram> program;
};

TEST_F(DesktopTest, TheTrayIsCompleteAfterTheStartAndFollowsEveryChange) {
    start();
    EXPECT_EQ(state("tray")["icon"], "common");
    EXPECT_EQ(tooltip(), "Nimbro 2.6.0\nSystem Proxy: off\nTUN: off\nProfile: Home");
    // No delay has been measured yet, which the menu shows as "-ms". The delay test further down
    // has to replace it.
    EXPECT_EQ(item("proxy_A_DIRECT")["text"], "DIRECT   | -ms");

    program->call("patch_profile", {{"index", "L1"}, {"profile", Mapping{{"name", "Renamed"}}}});
    until([&] { return tooltip().ends_with("Renamed") && item("profiles_L1")["text"] == "Renamed"; });
    program->call("plugin:mihomo|select_node_for_group", {{"groupName", "A_B"}, {"node", "x"}});
    until([&] { return is_checked("proxy_A_B_x"); });
    program->call("plugin:mihomo|delay_group",
                  {{"groupName", "A_B"}, {"testUrl", "http://t/"}, {"timeout", 5000}, {"keepFixed", false}});
    until([&] { return item("proxy_A_B_x")["text"] != "x   | -ms"; });

    // Changed behind the program's back: the menu may still show the old node, and opening it has
    // to bring the current one.
    order_core("/proxies/A_B", R"({"name":"DIRECT"})");
    program->shell("open-tray-menu");
    until([&] { return is_checked("proxy_A_B_DIRECT"); });

    // The tick is checked without waiting, so the menu must be up to date by the time the call is
    // answered.
    program->call("patch_brask_config", {{"payload", Mapping{{"mode", "direct"}}}});
    EXPECT_TRUE(is_checked("tray_direct_mode"));
    patch({{"language", "zh"}});
    EXPECT_EQ(item("tray_exit")["text"], "退出");
    EXPECT_THAT(tooltip(), HasSubstr("订阅: Renamed"));
}

TEST_F(DesktopTest, ItIsToldWithoutAWindowThatProvidersAreLoadedOrCanNotBe) {
    WebServer provider({.status = 503});
    // Group A has no nodes but those of the provider, so while that is empty the core offers its
    // COMPATIBLE entry instead. The rule provider names a file that doesn't exist yet. Doubled
    // braces are literal ones for `fmt::format`.
    auto const write_profile = [&](std::string_view uid, std::string_view name) {
        home.write(fmt::format("profiles/{}.yaml", uid),
                   fmt::format(R"(
proxy-providers: {{{0}: {{type: http, url: "{1}", path: {0}.yaml}}}}
proxy-groups: [{{name: A, type: select, use: [{0}]}}]
rule-providers: {{abroad: {{type: file, behavior: domain, format: text, path: abroad.txt}}}}
rules: ["RULE-SET,abroad,A", "MATCH,DIRECT"]
)",
                               name, provider.url("/" + std::string(name))));
    };
    write_profile("L1", "first");
    write_profile("L2", "second");
    // Compares both ways: while loading, the tooltip must end with the notice, and afterwards it
    // must not. The item's text has to change along with it.
    auto const shows = [&](bool loading) {
        // A busy machine can take as long to set the proxy as the core waits for its providers.
        return (loading || tooltip().contains("System Proxy: on")) &&
               tooltip().ends_with("\nLoading providers…") == loading &&
               item("proxy_A_COMPATIBLE")["text"] ==
                   Value(loading ? "Loading providers…" : "No nodes yet: connects directly");
    };
    auto const told = [](std::string_view name) {
        return Value(fmt::format(
            "No nodes could be loaded from “{}”. Groups without other nodes connect directly.", name));
    };
    // Held before the start, so that the state of loading lasts until the test has seen it.
    provider.hold(true);
    start("enable_silent_start: true\nenable_system_proxy: true");
    until([&] { return shows(true); });
    provider.hold(false);
    EXPECT_EQ(program->wait_for_act("notification")["body"], told("first"));
    until([&] { return shows(false); });

    // With another core it isn't told again, and the nodes are still awaited.
    click("tray_restart_brask");
    provider.requests(2);
    // The good answer is meant for the update ordered from the core below. Until that order the
    // menu must go on showing the direct connection.
    provider.answer(
        {{.body = "proxies: [{name: HK 01, type: socks5, server: a, port: 1}]"}, {.status = 503}});
    until([&] { return shows(false); });
    // The program has no part in this update, so it must find the new node by itself.
    order_core("/providers/proxies/first");
    until([&] { return !item("proxy_A_HK 01").is_null(); });

    provider.hold(true);
    click("profiles_L2");
    until([&] { return shows(true); });
    provider.hold(false);
    EXPECT_EQ(program->wait_for_act("notification")["body"], told("second"));
    until([&] { return shows(false); });

    click("tray_dashboard");
    until([&] { return window_is_up(); });
    // Reads the state anew on each call, since the window's page learns from there what the
    // notifications told without it.
    auto const told_of = [&](std::string_view what) {
        return write_json(program->call("get_runtime_state")[what]);
    };
    // A provider fetched from the web gives the HTTP status as its reason, while the missing file
    // below has an empty one. Group A isn't reported as empty besides, although it has no nodes of
    // its own.
    EXPECT_EQ(told_of("missingProviders"), R"([{"name":"second","reason":"503 Service Unavailable"}])");
    EXPECT_EQ(told_of("missingRules"), R"([{"name":"abroad","reason":""}])");
    EXPECT_EQ(told_of("emptyGroups"), "[]");
    provider.answer({{.body = "proxies: [{name: HK 02, type: socks5, server: a, port: 1}]"}});
    program->call("plugin:mihomo|update_proxy_provider", {{"providerName", "second"}});
    // The rule provider's path is relative to the core's folder. Once the file is there, an update
    // must clear the complaint.
    home.write("core/abroad.txt", "a.example");
    program->call("plugin:mihomo|update_rule_provider", {{"providerName", "abroad"}});
    until([&] { return told_of("missingProviders") == "[]" && told_of("missingRules") == "[]"; });
}

TEST_F(DesktopTest, PicksReachTheirOwnGroupModeAndProfile) {
    start();
    // The id is the same for both clicks and the submenu alone tells them apart. The first must
    // set A to B_x and leave A_B at DIRECT.
    click("proxy_A_B_x", "proxy_group_A");
    until([&] { return node_of("A") == "B_x"; });
    EXPECT_EQ(node_of("A_B"), "DIRECT");
    click("proxy_A_B_x", "proxy_group_A_B");
    until([&] { return is_checked("proxy_A_B_x"); });
    EXPECT_EQ(node_of("A_B"), "x");

    click("profiles_L2");
    // The new profile's own group has to appear too, not just the tick at the profile.
    until([&] { return is_checked("profiles_L2") && is_checked("proxy_Office_DIRECT"); });
    until([&] { return tooltip().ends_with("Work"); });
    click("tray_global_mode");
    until([&] { return is_checked("tray_global_mode") && !item("proxy_group_GLOBAL").is_null(); });
    EXPECT_EQ(program->call("plugin:mihomo|get_base_config")["mode"], "global");
    // Successful picks are silent: a notification here would mean that one of them failed.
    EXPECT_EQ(write_json(state("notifications")), "[]");
}

// Without a window there is no page to receive the picked group, so the program keeps it until the
// page asks. The later pick replaces the earlier.
TEST_F(DesktopTest, APickedGroupWaitsForThePageOfTheWindowThatItOpens) {
    start("enable_silent_start: true");
    until([&] { return !item("proxy_group_A_B").is_null(); });
    EXPECT_FALSE(has_window());
    click("group_A");
    click("group_A_B");
    until([&] { return window_is_up(); });
    until([&] {
        return program->call("take_picked_group") == "A_B";
    });  // the first click may have opened the window alone
    // Taking the group also clears it, so a page that asks again isn't sent there twice.
    EXPECT_EQ(program->call("take_picked_group"), Value());
    EXPECT_EQ(node_of("A_B"), "DIRECT");
}

TEST_F(DesktopTest, ClicksWaitForTheChangeUnderWay) {
    start();
    // The slow check makes the change of profile last, so that the second click falls into it.
    // Neither may be lost or undo the other.
    home.plan_core("check: {after: 1500}");
    for (auto item : {"profiles_L2", "tray_system_proxy"}) click(item);
    until([&] { return is_checked("profiles_L2") && is_checked("tray_system_proxy"); });
}

TEST_F(DesktopTest, TheSwitchesWorkByItemClickAndKey) {
    NEEDS_OWN_MACHINE;
    start(R"(hotkeys: ["toggle_system_proxy,Alt+S", "toggle_tun_mode,Alt+T"])");
    // The icon, the tooltip, both ticks and both stored settings have to agree, as each of them
    // could lag behind by itself.
    auto shows = [&](std::string_view icon, bool system_proxy, bool tun) {
        auto const text =
            fmt::format("System Proxy: {}\nTUN: {}", system_proxy ? "on" : "off", tun ? "on" : "off");
        auto const settings = program->call("get_tolmo_config");
        return state("tray")["icon"] == Value(icon) && tooltip().contains(text) &&
               is_checked("tray_system_proxy") == system_proxy && is_checked("tray_tun_mode") == tun &&
               settings["enable_system_proxy"].boolean(false) == system_proxy &&
               settings["enable_tun_mode"].boolean(false) == tun;
    };
    click("tray_system_proxy");
    until([&] { return shows("sysproxy", true, false); });
    click("tray_tun_mode");
    // With both switches on, the icon shows TUN rather than the system proxy.
    until([&] { return shows("tun", true, true); });
    EXPECT_EQ(press("Alt+S"), "System proxy has been disabled.");
    EXPECT_EQ(press("Alt+T"), "TUN mode has been disabled.");
    until([&] { return shows("common", false, false); });

    // With these two settings a click on the icon must not touch the switches, which are still off
    // when the next part begins.
    for (auto event : {"tray_menu", "Main_Window"}) {
        patch({{"tray_event", event}});
        click();
    }
    patch({{"tray_event", "system_proxy"}});
    pass_limits();
    // A double click must count as one: a second toggle would switch the proxy off again.
    program->shell("tray-click", {{"double", true}});
    until([&] { return shows("sysproxy", true, false); });
    patch({{"tray_event", "tun_mode"}});
    click();
    until([&] { return shows("tun", true, true); });
}

TEST_F(DesktopTest, ATunKeyWithoutEffectConfirmsNothing) {
    NEEDS_OWN_MACHINE;
    home.plan_core("tun: denied");
    start(R"(hotkeys: ["toggle_tun_mode,Alt+T", "brask_mode_rule,Alt+R"])");
    // Shows that something did not happen without waiting for a timeout. The failing key must
    // raise a notice in the window, and the next notification must be that of Alt+R. Had Alt+T
    // confirmed anything, its text would come first.
    auto fails_with = [&](std::string_view notice) {
        pass_limits();
        program->shell("press-key", {{"key", "Alt+T"}});
        EXPECT_EQ((*program->wait_for_event("tolmo://notice-message").list())[0], Value(notice));
        // Lets the core work normally again, or the change of mode would fail along with it.
        home.plan_core("{}");
        EXPECT_EQ(press("Alt+R"), "Switched to Rule.");  // the first notification since
    };
    fails_with("tun_mode::auto_disabled");
    // TUN was refused to the core started under the old plan. A new core, started after the plan
    // was cleared, gets it.
    program->call("restart_core");
    EXPECT_EQ(press("Alt+T"), "TUN mode has been enabled.");
    // This time the core refuses the configuration itself, so the notice differs although the key
    // is the same.
    home.plan_core("check: {exit: 1, out: refused}");
    fails_with("set_config::error");
}

TEST_F(DesktopTest, TheRemainingItemsOpenCopyRestartAndExit) {
    start();
    // The targets are regular expressions, as the folders differ with each run: "$" ties a pattern
    // to the end of the path and "^/" asks for an absolute one.
    for (auto [id, target] : {std::pair("tray_conf_dir", "app.brask.tolmo$"),
                              {"tray_core_dir", "^/"},
                              {"tray_logs_dir", "/logs$"},
                              {"tray_app_log", "/logs/temp/.*log$"},
                              {"tray_core_log", "/sidecar/.*log$"}}) {
        click(id);
        EXPECT_THAT(program->wait_for_act("open")["target"].text()->str(), testing::ContainsRegex(target));
    }
    click("tray_copy_env");
    until([&] { return write_json(state("clipboard")).contains("127.0.0.1:7897"); });
    click("tray_close_all_connections");
    // The core's journal is searched because the menu shows nothing of this request.
    until([&] {
        return std::ranges::any_of(core_journal(home.path(), "request"), [](Value const& request) {
            return request["method"] == "DELETE" && request["target"] == "/connections";
        });
    });
    auto const starts = core_journal(home.path(), "start").size();
    click("tray_restart_brask");
    until([&] { return core_journal(home.path(), "start").size() > starts; });
    // The restart has to be finished before the next click, not merely begun.
    until([&] { return program->call("get_runtime_state")["mode"] == "Sidecar"; });

    click("tray_restart_app");
    program->wait_for_act("restart");
    program->shell("started");
    click("tray_copy_env");
    // Sent without passing the rate limits first, straight after another click: the exit must not
    // be swallowed by them.
    program->shell("tray-click", {{"item", "tray_exit"}});  // at once
    EXPECT_EQ(program->wait_for_end(), 0);
}

TEST_F(DesktopTest, WhatTrayAndKeysCannotDoIsToldWhileTheWindowIsHidden) {
    start(R"(hotkeys: ["reactivate_profiles,Alt+P"])");
    close_window();
    // The group names a node that doesn't exist, so the profile is refused when it is activated
    // again.
    home.write("profiles/L1.yaml", "proxy-groups: [{name: A, type: select, proxies: [missing]}]");
    EXPECT_EQ(press("Alt+P"), "“Home” cannot be used.");

    // A folder with something in it takes the place of the generated configuration, so the program
    // can't write that file. `create_directories` gives false if the file has come back in
    // between, and then both steps are repeated.
    until([&] {  // the program may just be writing it
        std::error_code is_there;
        std::filesystem::remove(home / "brask-tolmo.yaml");
        return create_directories(home / "brask-tolmo.yaml/in the way", is_there);
    });
    click("tray_restart_brask");
    EXPECT_EQ(program->wait_for_act("notification")["body"],
              "The core could not be restarted. Open Nimbro to see why.");
}

TEST_F(DesktopTest, QuitOnQNeedsTheFocusAndOnOtherKeysDoesNot) {
    start(R"(hotkeys: ["quit,CmdOrCtrl+Q", "quit,Alt+F9", "brask_mode_rule,Alt+R"])");
    close_window();
    // Pressed without `press`, since nothing should follow. If this key did quit, its farewell
    // would arrive before the text expected from Alt+R.
    program->shell("press-key", {{"key", "CmdOrCtrl+Q"}});
    EXPECT_EQ(press("Alt+R"), "Switched to Rule.");
    EXPECT_EQ(press("Alt+F9"), "Nimbro is about to exit.");
    EXPECT_EQ(program->wait_for_end(), 0);

    start(R"(hotkeys: ["quit,CmdOrCtrl+Q"])");
    until([&] { return window_is_up(); });
    // The window is up and focused this time, so the same key does quit. `press` still gets its
    // notification, which means that it is sent before the program ends.
    press("CmdOrCtrl+Q");
    EXPECT_EQ(program->wait_for_end(), 0);
}

TEST_F(DesktopTest, ACoreThatHangsCostsTheMenuItsGroupsButNotItsRefresh) {
    start();
    until([&] { return !item("tray_proxies").is_null(); });
    // The last entry in the journal is the core that runs now; earlier ones may have ended.
    auto const core = *core_journal(home.path(), "start").back()["pid"].integer<int>();
    freeze(core);
    auto const before = Clock::now();
    program->shell("open-tray-menu");
    until([&] { return item("tray_proxies").is_null(); });
    // Below the five seconds of an ordinary request, so opening the menu must use a shorter limit
    // of its own. `slowness` stretches the bound for slow machines.
    EXPECT_LT(Clock::now() - before, 4s * slowness);  // the usual limit of a request is five
    // The core still hangs here. A setting that changes the layout of the menu must take effect
    // without its answer.
    patch({{"tray_inline_outbound_modes", true}});
    EXPECT_TRUE(item("tray_outbound_modes").is_null());

    // Nothing is clicked or changed from here on, so the groups can return only if the program
    // tries again by itself.
    kill(core, SIGCONT);  // only a retry follows
    until([&] { return !item("tray_proxies").is_null(); });
}

TEST_F(DesktopTest, TheNewestCustomPictureCountsUnlessItIsBroken) {
    auto const png = from_base64(
                         "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAAB"
                         "JRU5ErkJggg==")
                         .take();
    // The lambda keeps its own time and makes each file a second newer than the last. The order of
    // the calls thus decides which is newest, however coarse the clock of the file system is.
    auto add = [&, time = std::filesystem::file_time_type::clock::now()](std::string const& name,
                                                                         std::string_view content) mutable {
        home.write("icons/" + name, content);
        last_write_time(home / ("icons/" + name), time += 1s);
    };
    // The second file must win. It is newer than the first, and the four after it are newer still
    // but don't count: a capital in the name, no extension, an unsuitable one, and another icon's
    // name. The extension itself may be in capitals.
    for (auto name : {"common-3.png", "common.old.PNG", "Common-9.png", "common", "common.svg", "tun.png"})
        add(name, png);
    start();
    patch({{"common_tray_icon", true}});
    EXPECT_EQ(state("tray")["icon"], Value((home / "icons/common.old.PNG").string()));
    patch({{"common_tray_icon", false}});

    // These are the newest and have a fitting name but hold no picture. The built-in icon must
    // then appear, not the older picture that would work.
    add("common-4.ico", "text");
    add("sysproxy.ico", "text");
    // Ends the old program before `start` writes the settings, so that it can't write over them.
    program.reset();
    start("common_tray_icon: true\nsysproxy_tray_icon: true");
    EXPECT_EQ(state("tray")["icon"], "common");
    patch({{"enable_system_proxy", true}});
    until([&] { return state("tray")["icon"] == "sysproxy"; });
}

TEST_F(DesktopTest, LightweightModeEndsTheWindowOnlyAndEveryWayBringsItBack) {
    start(R"(hotkeys: ["open_or_close_dashboard,Alt+D", "entry_lightweight_mode,Alt+L"])");
    // Three ways in and five ways out are paired by the remainder: the rounds enter by 0, 1, 2, 0,
    // 1. Each way is used at least once without trying all fifteen pairs.
    std::function<void()> const ways_in[] = {
        [&] { program->call("entry_lightweight_mode"); },
        [&] { click("tray_lightweight_mode"); },
        [&] { EXPECT_EQ(press("Alt+L"), "Entered lightweight mode."); },
    };
    std::function<void()> const ways_out[] = {
        [&] { click(); },
        [&] { click("tray_dashboard"); },
        [&] { click("tray_lightweight_mode"); },
        [&] { press("Alt+D"); },
        [&] { EXPECT_EQ(DrivenProgram(home.path()).wait_for_end(), 0); },
    };
    for (std::size_t round = 0; auto const& leave : ways_out) {
        ways_in[round++ % std::size(ways_in)]();
        // The window has to be gone, not merely hidden, and the menu has to say so, before the way
        // out is tried.
        until([&] { return !has_window() && is_checked("tray_lightweight_mode"); });
        leave();
        until([&] { return window_is_up() && !is_checked("tray_lightweight_mode"); });
    }

    // Within the limit of the show before it.
    program->call("entry_lightweight_mode");
    // Sent without passing the limits, so the key falls shortly after the last show and must work
    // nevertheless.
    program->shell("press-key", {{"key", "Alt+D"}});
    until([&] { return window_is_up(); });
    pass_limits();
    program->shell("press-key", {{"key", "Alt+D"}});
    until([&] { return !window_is_up(); });
    program->shell("tray-click", {{"item", "tray_dashboard"}});
    until([&] { return window_is_up(); });
    // The core answers, so it has outlasted the comings and goings of the window.
    EXPECT_EQ(node_of("A"), "DIRECT");
    // One end fewer than starts: exactly one core is still running.
    EXPECT_THAT(core_journal(home.path(), "end"),
                testing::SizeIs(core_journal(home.path(), "start").size() - 1));
}

TEST_F(DesktopTest, EnteringAndLeavingAtOnceNeverEndsTheProgram) {
    start(R"(hotkeys: ["open_or_close_dashboard,Alt+D", "entry_lightweight_mode,Alt+L"])");
    // Even numbers enter the mode and odd ones leave it. `begin` doesn't wait for an answer, so
    // the presses pile up while windows are being made and destroyed.
    for (int i = 0; i < 100; ++i)
        program->begin({{"shell", "press-key"}, {"key", i % 2 ? "Alt+D" : "Alt+L"}});
    // Each press owes one notification, so collecting a hundred shows that the program has dealt
    // with them all and is still alive.
    for (int i = 0; i < 100; ++i) program->wait_for_act("notification");
    click();
    until([&] { return window_is_up() && !is_checked("tray_lightweight_mode"); });
}

TEST_F(DesktopTest, ASilentStartIsInLightweightMode) {
    start("enable_silent_start: true\nstart_page: /proxies");
    EXPECT_FALSE(has_window());
    EXPECT_TRUE(is_checked("tray_lightweight_mode"));
    click();
    until([&] { return window_is_up(); });
    // The start page must also reach a window that is first made long after the start.
    EXPECT_EQ((*state("windows").list())[0]["page"], "/proxies");
}

TEST_F(DesktopTest, ClosingTheWindowStartsACountdownThatShowingOrDisablingCancels) {
    start("enable_auto_light_weight_mode: true\nauto_light_weight_minutes: 2");
    // The countdown reads the clock on its own thread, so one jump might come before its start.
    auto outlasts_the_countdown = [&] {
        // Each jump of 121 seconds exceeds the two minutes by one, and the short sleep gives the
        // countdown's thread time to start or to notice. The loop stops early when the window is
        // gone, and the result tells whether it is still there.
        for (int i = 0; i < 20 && has_window(); ++i) {
            sleep_for(10ms, Wait());
            program->pass(121s);
        }
        return has_window();
    };
    close_window();
    // Showing the window must cancel the countdown; hiding it again would have to begin a new one.
    click();
    until([&] { return window_is_up(); });
    EXPECT_TRUE(outlasts_the_countdown());

    close_window();
    patch({{"enable_auto_light_weight_mode", false}});
    EXPECT_TRUE(outlasts_the_countdown());

    // So many minutes don't fit once they are converted into a smaller unit. If the product
    // wrapped round, the wait could become short and the window would vanish.
    patch({{"enable_auto_light_weight_mode", true}, {"auto_light_weight_minutes", UINT64_MAX}});
    close_window();
    EXPECT_TRUE(outlasts_the_countdown());

    patch({{"auto_light_weight_minutes", 2}});
    click();
    until([&] { return window_is_up(); });
    // Unsaved edits keep the window although the countdown is set to two minutes again.
    program->call("mark_unsaved_edits", {{"unsaved", true}});
    close_window();
    EXPECT_TRUE(outlasts_the_countdown());
    // Started without waiting, because the page is asked first whether it can be left.
    program->begin({{"shell", "tray-click"}, {"item", "tray_lightweight_mode"}});
    EXPECT_EQ(program->wait_for_event("tolmo://leave-wanted"), "entry_lightweight_mode");
    // Saying again that there are unsaved edits is the page's answer, and the window stays for the
    // user to decide.
    program->call("mark_unsaved_edits", {{"unsaved", true}});
    EXPECT_TRUE(window_is_up());
    close_window();
    // With the edits gone nothing holds the window any longer, so the same jumps that it outlasted
    // before must now end it.
    program->call("mark_unsaved_edits", {{"unsaved", false}});
    until([&] { return !outlasts_the_countdown(); });
    until([&] { return is_checked("tray_lightweight_mode"); });
}

TEST_F(DesktopTest, AnExitAmidUnsavedEditsIsThePagesQuestion) {
    start("hotkeys: [\"quit,Alt+X\"]");
    // The third value is the command that the page is told, so that it can carry on with what the
    // user wanted. The hotkey leads to the same one as the menu item.
    for (auto [how, value, command] : {std::tuple("item", "tray_exit", "exit_app"),
                                       {"item", "tray_restart_app", "restart_app"},
                                       {"key", "Alt+X", "exit_app"}}) {
        program->call("mark_unsaved_edits", {{"unsaved", true}});
        close_window();
        program->begin(
            {{"shell", how == std::string_view("key") ? "press-key" : "tray-click"}, {how, value}});
        EXPECT_EQ(program->wait_for_event("tolmo://leave-wanted"), command);
        // The window was closed before, so asking has to bring it back; otherwise nobody would see
        // the question.
        EXPECT_TRUE(window_is_up());
        program->call("mark_unsaved_edits", {{"unsaved", true}});  // the page's sign of life
        // After the sign of life there is no deadline: even ten minutes later the program is still
        // there.
        program->pass(10min);
        EXPECT_TRUE(has_window());
    }
    // A page that doesn't answer keeps nobody.
    program->begin({{"shell", "tray-click"}, {"item", "tray_exit"}});
    program->wait_for_event("tolmo://leave-wanted");
    // Without an answer from the page, five seconds are enough to let the program go. It may end
    // before it can answer this call, so the test doesn't wait for one.
    program->begin({{"shell", "pass"}, {"seconds", 5}});
    EXPECT_EQ(program->wait_for_end(), 0);
}

TEST_F(DesktopTest, HotkeysActAndSayWhatTheyDid) {
    start(
        R"(hotkeys: ["brask_mode_rule,Alt+R", "quit,alt+keyg", " brask_mode_global ,Alt+G,x", broken, "fly,Alt+F",
    "brask_mode_direct,Alt+I", "reactivate_profiles,Alt+P", "open_or_close_dashboard,Alt+D", "quit,Alt+Nothing",
    "quit,E", "toggle_tun_mode,Shift+KeyE", "entry_lightweight_mode,Shift+F9"])");
    // The list is sorted and holds what could be used. "alt+keyg" is the same key as "Alt+G", and
    // the later entry gets it; spaces and the extra ",x" do no harm. Left out are the entry
    // without a comma, the unknown function, the unknown key, the bare E and Shift with a letter.
    // Shift with F9 is accepted.
    EXPECT_EQ(write_json(state("keys")), R"(["Alt+D","Alt+G","Alt+I","Alt+P","Alt+R","Shift+F9"])");
    for (auto [key, name, id] : {std::tuple("Alt+G", "Global", "tray_global_mode"),
                                 {"Alt+I", "Direct", "tray_direct_mode"},
                                 {"Alt+R", "Rule", "tray_rule_mode"}}) {
        EXPECT_EQ(press(key), Value(fmt::format("Switched to {}.", name)));
        EXPECT_TRUE(is_checked(id));
    }
    EXPECT_EQ(press("Alt+D"), "Dashboard visibility has been updated.");
    until([&] { return !window_is_up(); });
    press("Alt+D");
    // Checked without waiting: the window is up by the time the notification is sent.
    EXPECT_TRUE(window_is_up());

    EXPECT_EQ(press("Alt+P"), "Profile Reactivated.");
    // The rule leads to a group that doesn't exist. The window is up, so the failure goes there as
    // a notice and not as a notification, which `press` would wait for.
    home.write("profiles/L1.yaml", "rules: ['MATCH,Nowhere']");
    pass_limits();
    program->shell("press-key", {{"key", "Alt+P"}});
    EXPECT_EQ((*program->wait_for_event("tolmo://notice-message").list())[0], "reactivate_profiles::error");
}

TEST_F(DesktopTest, ARefusedPatchLeavesTheOldKeysWorking) {
    start(R"(hotkeys: ["brask_mode_direct,Alt+A"])");
    // The first list begins with a valid entry for the very key in use. If entries were applied
    // one after another, Alt+A would switch to Global before the second one is refused. The last
    // list is valid and fails at saving, so the keys must be given back even then.
    std::pair<Mapping, std::string> const cases[] = {
        {{{"hotkeys", List::of("brask_mode_global,Alt+A", "fly,Alt+B")}}, "invalid hotkey function: fly"},
        {{{"hotkeys", List::of("quit,Alt+B", "quit,Alt+Nothing")}}, "invalid shortcut"},
        {{{"hotkeys", List::of("quit,Shift+B")}}, "needs Ctrl, Alt or Super"},
        {{{"hotkeys", List::of("quit,Alt+B")}}, "tolmo.yaml"},  // which can't be saved
    };
    for (auto const& [settings, problem] : cases) {
        if (problem == "tolmo.yaml") {
            remove(home / "tolmo.yaml");
            // A folder that isn't empty takes the file's place, so the settings can't be written.
            home.write("tolmo.yaml/in the way", "");
        }
        EXPECT_THAT(refused_patch(settings), HasSubstr(problem));
        EXPECT_EQ(write_json(state("keys")), R"(["Alt+A"])");
        EXPECT_EQ(press("Alt+A"), "Switched to Direct.");
        // The menu shows the key beside its item and must not keep that of the refused list.
        until([&] { return item("tray_direct_mode")["accelerator"] == "Alt+A"; });
    }
    remove_all(home / "tolmo.yaml");
    // The same kind of change goes through once the file can be written, so the refusals have left
    // nothing behind that blocks it.
    patch({{"hotkeys", List::of("brask_mode_rule,Alt+A", "quit,Alt+B")}});
    EXPECT_EQ(press("Alt+A"), "Switched to Rule.");
    EXPECT_EQ(item("tray_exit")["accelerator"], "Alt+B");
}

TEST_F(DesktopTest, ARestoreTakesEffectAlthoughAKeyAndTheIconCannotBeUsed) {
    start(R"(hotkeys: ["quit,Alt+Nothing", "brask_mode_global,Alt+G"]
common_tray_icon: true
enable_auto_light_weight_mode: true
auto_light_weight_minutes: 0)");
    // The backup holds settings of which two can't be used fully: a key that doesn't exist and an
    // icon that will be broken. The patch then moves away from them, so that the restore has
    // something to change.
    program->call("create_local_backup");
    patch({{"hotkeys", List::of("quit,Alt+A")},
           {"common_tray_icon", false},
           {"enable_auto_light_weight_mode", false}});
    home.write("icons/common.png", "text");

    auto const backup = (*program->call("list_local_backup").list())[0]["filename"];
    program->call("restore_local_backup", {{"filename", backup}});
    // The unusable key is left out and the other one is taken, where a patch with the same list
    // would be refused as a whole.
    EXPECT_EQ(write_json(state("keys")), R"(["Alt+G"])");
    EXPECT_EQ(press("Alt+G"), "Switched to Global.");
    close_window();
    // No time is passed here: with zero minutes the window goes as soon as it is closed.
    until([&] { return !has_window(); });
}

TEST_F(DesktopTest, KeysAreReleasedWhileThePageRecordsOne) {
    start("hotkeys: ['brask_mode_direct,Alt+A']");
    auto holds_keys = [&] { return !state("keys").list()->empty(); };
    until(holds_keys);
    program->call("plugin:global-shortcut|unregister_all");
    EXPECT_FALSE(holds_keys());
    // New keys are stored but not taken yet, or the page would trigger them while it records.
    patch({{"hotkeys", List::of("brask_mode_direct,Alt+B")}});
    EXPECT_FALSE(holds_keys());
    program->call("plugin:global-shortcut|register_all");
    // Registering again uses the keys from the patch, not those held before the recording.
    EXPECT_EQ(press("Alt+B"), "Switched to Direct.");

    program->call("plugin:global-shortcut|unregister_all");
    // The page hasn't asked for the keys back this time. Losing the focus ends the recording, so
    // they can't stay released for good.
    program->shell("focus", {{"focused", false}});
    until(holds_keys);
}

TEST_F(DesktopTest, KeysThatAreNotGlobalAreHeldOnlyWhileTheWindowHasTheFocus) {
    start("enable_global_hotkey: false\nhotkeys: ['entry_lightweight_mode,Alt+L']");
    auto holds_keys = [&] { return !state("keys").list()->empty(); };
    until(holds_keys);
    program->shell("focus", {{"focused", false}});
    until(std::not_fn(holds_keys));
    // Changing the keys must not take hold of them while another window has the focus.
    patch({{"hotkeys", List::of("entry_lightweight_mode,Alt+M")}});
    EXPECT_FALSE(holds_keys());
    // The switch itself works at once in both directions, without waiting for the focus to change.
    patch({{"enable_global_hotkey", true}});
    EXPECT_TRUE(holds_keys());
    patch({{"enable_global_hotkey", false}});
    EXPECT_FALSE(holds_keys());

    program->shell("focus", {{"focused", true}});
    until(holds_keys);
    // The key ends the window, and with it the focus goes, so it must already be released when its
    // notification arrives.
    press("Alt+M");
    EXPECT_FALSE(holds_keys());
}

}  // namespace
}  // namespace tolmo
