/*
 * Changes settings of a running program and checks what that does to its core and its tray menu.
 * Each test fills a home folder, starts the program on it and sends it patch commands. Whether the
 * core was restarted is told by comparing the process that answers before and after a patch. The
 * other tests provoke failures, where the old core must go on running or a setting that had
 * already taken effect must be taken back.
 */
#include <gmock/gmock.h>

#include "data/json.h"
#include "tests/program_home.h"
#include "tests/running_core.h"
#include "tests/support/eventually.h"

namespace tolmo {
namespace {

// The version request passes through the core, so the last "request" entry in the journal comes
// from the core that answers now. Two equal results mean that the same process survived in
// between.
Value answering_core(DrivenProgram& program) {
    program.call("plugin:mihomo|get_version");
    return core_journal(program.home(), "request").back()["pid"];
}

TEST(SettingsEffects, RestartTheCoreOnlyWhereAReloadWouldNotDo) {
    ProgramHome home;
    home.write("tolmo.yaml", "enable_external_controller: true");  // else its secret wouldn't count
    DrivenProgram program(home.path());
    program.shell("started");
    struct Case {
        std::string_view command;
        Mapping patch;
        bool restarts;
        std::string_view key;  // of what the core reports afterwards
        Value value;
    };
    // The cases share one program, so each patch lands on top of the earlier ones. The second
    // changes two keys at once, and only the secret calls for the restart: the log line checked
    // below names both.
    for (auto const& [command, patch, restarts, key, value] : std::vector<Case>{
             {"patch_tolmo_config", {{"tolmo_socks_enabled", true}}, false, "socksPort", 7898},
             {"patch_brask_config", {{"secret", "s"}, {"mode", "global"}}, true, "mode", "global"},
             {"patch_brask_config", {{"allow-lan", true}}, false, "allowLan", true},
             {"patch_brask_config", {{"ipv6", false}}, false, "ipv6", false},
         }) {
        auto const before = answering_core(program);
        program.call(command, {{"payload", patch}});
        EXPECT_EQ(answering_core(program) != before, restarts) << key;
        EXPECT_EQ(program.call("plugin:mihomo|get_base_config")[key], value) << key;
    }
    program.end();
    auto const log = home.read("logs/latest.log");
    EXPECT_THAT(log, testing::HasSubstr(R"(Unregistered Brask configuration key String("ipv6"); reloading)"));
    // Equal first and last positions mean that the message occurs once, its presence being checked
    // above. So "allow-lan", which also reloads, didn't cause it.
    EXPECT_EQ(log.find("Unregistered Brask"), log.rfind("Unregistered Brask"));
    EXPECT_THAT(
        log, testing::HasSubstr(R"(Restarting the core: its configuration has changed in "mode", "secret")"));
}

// Which it wouldn't, if the text that it took last were still there.
TEST(SettingsEffects, LeaveTheCoreRunningIfItWouldRefuseToStartAgain) {
    ProgramHome home;
    home.write("profiles.yaml", "{current: L1, items: [{uid: L1, type: local, file: L1.yaml}]}");
    home.write("profiles/L1.yaml", "proxies: []");
    DrivenProgram program(home.path());
    program.shell("started");
    // On a busy machine the core starts without the profile.
    ASSERT_TRUE(eventually([&] { return program.call("get_runtime_state")["profileProblem"].is_null(); }));
    // Two proxies of the same name make the core refuse the profile, and both commands below must
    // pass on its words.
    home.write("profiles/L1.yaml", "proxies: [{name: a, type: direct}, {name: a, type: direct}]");
    remove(home / "profiles/L1.yaml.accepted");
    auto const before = answering_core(program);
    for (auto const& [command, patch] :
         std::vector<std::pair<std::string, Mapping>>{{"patch_tolmo_config", {{"tolmo_socks_enabled", true}}},
                                                      {"patch_brask_config", {{"secret", "s"}}}})
        EXPECT_THAT(program.call_in_vain(command, {{"payload", patch}})["detail"].text()->str(),
                    testing::HasSubstr("a is the duplicate name"));
    EXPECT_EQ(answering_core(program), before);
}

TEST(SettingsEffects, AreUndoneWhenALaterOneFails) {
    ProgramHome home;
    home.write("tolmo.yaml", "language: en");
    DrivenProgram program(home.path());
    program.shell("started");
    // Each look at the menu follows a patch that succeeds, so the second one shows what the
    // program still holds after the failure, not merely a menu that wasn't redrawn.
    auto const menu = [&] {
        program.call("patch_tolmo_config", {{"payload", Mapping{{"enable_system_proxy", false}}}});
        return write_json(program.shell("state")["tray"]["menu"]);
    };
    EXPECT_THAT(menu(), testing::HasSubstr("System Proxy"));
    // The language alone would be accepted, but the hotkey fails the command. The English label
    // must therefore still be there afterwards.
    program.call_in_vain("patch_tolmo_config",
                         {{"payload", Mapping{{"language", "zh"}, {"hotkeys", List::of("fly,F9")}}}});
    EXPECT_THAT(menu(), testing::HasSubstr("System Proxy"));
}

}  // namespace
}  // namespace tolmo
