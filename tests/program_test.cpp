/*
 * Drives the program as a process of its own and checks how it starts, answers, and ends. A test
 * makes a DrivenProgram, sends it requests with call, ask or shell, and reads the answers as
 * Values. Where the end matters, a signal or a command goes out first, and end or wait_for_end
 * then gives the exit status. Tests that need a known home make a ProgramHome before the program,
 * so that a core plan is there when the program starts.
 */
#include <csignal>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/installed_copy.h"
#include "tests/program_home.h"
#include "tests/running_core.h"
#include "tests/support/core_processes.h"
#include "tests/support/eventually.h"

namespace tolmo {
namespace {

TEST(Program, StartsAnswersAndEnds) {
    DrivenProgram program;
    EXPECT_EQ(program.call("get_app_dir"), Value((program.home() / ".local/share/app.brask.tolmo").string()));
    EXPECT_EQ(program.call("get_system_info")["system_name"], Value("Windows"));

    program.shell("started");
    auto window = program.shell("state")["windows"].list()->begin()[0];
    EXPECT_EQ(window["label"], Value("main"));
    EXPECT_EQ(window["visible"], Value(true));
    EXPECT_EQ(program.end(), 0);
}

TEST(Program, RefusesCallsFromElsewhere) {
    DrivenProgram program;
    // ask gives the whole answer, so that its err member can be read, where call gives the bare
    // value of a command that succeeds.
    auto refused = [&](Mapping request) { return program.ask(std::move(request))["err"]; };
    EXPECT_EQ(refused({{"cmd", "get_app_dir"}, {"origin", "https://example.com"}}),
              Value("Command get_app_dir not allowed by ACL"));
    EXPECT_EQ(refused({{"cmd", "plugin:mihomo|get_version"}, {"window", "other"}}),
              Value("Command plugin:mihomo|get_version not allowed by ACL"));
    // Differs from the command above by one capital letter: names are matched by case, and an
    // unknown one gets another message than a forbidden one.
    EXPECT_EQ(refused({{"cmd", "get_App_dir"}}), Value("Command get_App_dir not found"));
}

TEST(Program, TellsTheTimeSinceItsStart) {
    DrivenProgram program;
    auto before = *program.call("get_app_uptime").integer();
    program.pass(std::chrono::minutes(10));
    // Ten minutes are 600,000 ms. The upper bound leaves 30 seconds for the real time that goes by
    // between the two calls.
    EXPECT_THAT(*program.call("get_app_uptime").integer() - before,
                ::testing::AllOf(::testing::Ge(600'000), ::testing::Lt(630'000)));
}

TEST(Program, GoesOnWithoutItsWindow) {
    DrivenProgram program;
    program.shell("started");
    program.shell("close-window");
    EXPECT_EQ(program.shell("state")["windows"].list()->begin()[0]["visible"], Value(false));
    EXPECT_EQ(program.call("take_dns_override_notice"), Value(false));
}

TEST(Program, EndsWithTheSession) {
    DrivenProgram program;
    program.shell("started");
    ::kill(program.pid(), SIGTERM);
    // Status 0 tells an orderly end from death by the signal, which is what SIGTERM does to a
    // process that doesn't handle it.
    EXPECT_EQ(program.end(), 0);
}

TEST(Program, OutlivesItsTerminalUnderNohup) {
    ProgramHome home;
    // nohup ignores SIGHUP and then becomes the program by exec, which keeps that setting and the
    // pid. The program must not put a handler of its own in its place.
    DrivenProgram program(home.path(),
                          {.command = {"/usr/bin/nohup", built_programs() / "brask-tolmo-driver"}});
    program.shell("started");
    ::kill(program.pid(), SIGHUP);
    // Gives a wrong reaction to the signal time to show before the call asks whether the program
    // still lives.
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    EXPECT_NO_THROW(program.call("get_app_uptime"));
}

TEST(Program, EndsWithTheSessionAmidARestart) {
    DrivenProgram program;
    program.shell("started");
    program.begin({{"cmd", "plugin:dialog|open"}});  // without an answer, the restart waits for half a second
    program.send("restart_app");
    EXPECT_TRUE(eventually([] { return running_core_pids().empty(); }));
    // The core is gone by now, and 100 ms lie well within the half second that the restart waits
    // for the dialog, so the signal arrives amid it.
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    ::kill(program.pid(), SIGTERM);
    EXPECT_NO_THROW(program.wait_for_end());
}

TEST(Program, EndsByAQuitAmidARestart) {
    DrivenProgram program;
    program.shell("started");
    freeze(running_core_pids().at(0));  // so that its stop takes a second
    program.send("restart_app");
    // send doesn't wait for an answer, so the quit arrives while the restart is still busy
    // stopping the frozen core.
    program.send("exit_app");
    EXPECT_EQ(program.wait_for_end(), 0);
}

TEST(Program, EndsThoughTheCoreHangs) {
    ProgramHome home;
    home.plan_core("check: {after: 600000}");
    DrivenProgram program(home.path());
    while (core_journal(home.path(), "start").empty()) program.call("get_brask_mode");
    ::kill(program.pid(), SIGTERM);
    // Moves the program's clock on by up to 1000 seconds, with 10 ms of real time per step in
    // which it can act on its timers. The exception comes when the program has ended and can't be
    // told the time any more.
    auto wait_for_it = [&] {
        for (int i = 0; i < 1000; ++i) {
            program.pass(std::chrono::seconds(1));
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
    };
    EXPECT_THROW(wait_for_it(), std::runtime_error);
    EXPECT_EQ(program.end(), 0);
}

TEST(Program, PutsItsReportOnTheClipboard) {
    DrivenProgram program;
    program.call("export_diagnostic_info");
    // MatchesRegex compares the whole text, so nothing may precede the system's name or follow the
    // last word, not even a line break.
    EXPECT_THAT(program.shell("state")["clipboard"].text()->str(),
                ::testing::MatchesRegex("System Name: Linux\n(.+\n){5}Is Admin: (true|false)"));
}

}  // namespace
}  // namespace tolmo
