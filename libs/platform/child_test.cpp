/*
 * Starts real programs, mostly short shell scripts, and checks what comes back through
 * run_program(), Child and PausingProgram: output, exit code or signal, limits, and failures. Some
 * tests look at a process from the inside by letting it read its own entries in /proc; others
 * watch from outside whether it has gone. One disabled test is a helper that the last test starts
 * as a process of its own, since it has to be killed.
 */
#include "platform/child.h"

#include <csignal>
#include <fstream>

#include <fcntl.h>
#include <gmock/gmock.h>
#include <poll.h>
#include <sys/syscall.h>

#include "base/system_error.h"
#include "tests/support/temporary_environment.h"
#include "tests/support/temporary_folder.h"

namespace tolmo {
namespace {

using namespace std::chrono_literals;
using testing::AllOf;
using testing::ElementsAre;
using testing::EndsWith;
using testing::Lt;
using testing::SizeIs;
using testing::StartsWith;

// The script is a single argument after `-c`, so it needs no quoting here. "sh" has no slash and
// is therefore searched for in PATH.
Program shell(std::string script) { return {.path = "sh", .arguments = {"-c", std::move(script)}}; }

// Watches through a process descriptor, which becomes readable when the process ends and, unlike
// waitpid(), also works for one that isn't our child. If none can be opened, the process counts as
// gone. Gives up after 300'000 ms, five minutes.
bool ends_soon(pid_t pid) {
    Descriptor process(static_cast<int>(syscall(SYS_pidfd_open, pid, 0)));
    pollfd ended{process.get(), POLLIN, 0};
    return !process || poll(&ended, 1, 300'000) == 1;
}

TEST(RunProgram, GivesOutputAndExitCode) {
    struct Case {
        char const* script;
        std::optional<int> code;
        std::string out, err;
    };
    // Lines are completed in the result: `printf two` writes no LF but gives "two\n", and the
    // input "given" comes back from cat as "given\n".
    for (auto const& [script, code, out, err] : std::vector<Case>{
             {"echo one; printf two; echo three >&2; exit 3", 3, "one\ntwo\n", "three\n"},
             {"true", 0, "", ""},
             {"echo last words; kill -9 $$", std::nullopt, "last words\n", ""},
             {"(sleep 60) & echo done", 0, "done\n", ""},  // what is left behind holds our pipes
             {"echo $NAME in $PWD; cat", 0, "value in /usr\ngiven\n", ""},
         }) {
        SCOPED_TRACE(script);
        auto program = shell(script);
        program.environment = {{"NAME", "value"}};
        program.folder = "/usr";
        program.input = "given";
        auto result = run_program(program, Wait(5min));
        ASSERT_TRUE(result.ok()) << result.failure().full();
        EXPECT_EQ(result->code, code);
        EXPECT_EQ(result->out, out);
        EXPECT_EQ(result->err, err);
    }
}

TEST(RunProgram, KeepsOurEnvironmentFromWhoNeedsNone) {
    auto result = run_program(
        {.path = "/usr/bin/env", .environment = {{"NAME", "value"}}, .knows_our_environment = false},
        Wait(5min));
    ASSERT_TRUE(result.ok()) << result.failure().full();
    EXPECT_EQ(result->out, "NAME=value\n");
}

TEST(RunProgram, LimitsWhatAProgramMayUse) {
    auto endless = shell("while :; do :; done");
    // Soft and hard limit are the same, so the kernel sends SIGKILL. That counts as too slow from
    // three quarters of the limit on, here 750 ms of processor time.
    endless.limits.processor_time = 1s;
    auto const ended = run_program(endless, Wait(5min));
    ASSERT_TRUE(ended.ok()) << ended.failure().full();
    EXPECT_FALSE(ended->code);
    EXPECT_TRUE(ended->was_too_slow);
    // The same signal, but without a limit it says nothing about processor time.
    EXPECT_FALSE(run_program(shell("kill -9 $$"), Wait(5min))->was_too_slow);

    // tail has to hold the last 20 MB in memory, as it can't seek in a pipe. With 10 MB of data
    // allowed it fails, and wc counts 0 bytes. The limit thus reaches what the shell starts, too.
    auto greedy = shell("head -c 30000000 /dev/zero | tail -c 20000000 | wc -c");
    EXPECT_EQ(run_program(greedy, Wait(5min))->out, "20000000\n");
    greedy.limits.memory = 10'000'000;
    EXPECT_EQ(run_program(greedy, Wait(5min))->out, "0\n");

    TemporaryFolder const folder;
    // Beyond the limit a write raises SIGXFSZ, which would kill head. Ignored, a setting that head
    // inherits, it leaves a failed write instead, and the file keeps the first 4000 of 5000 bytes.
    auto writing = shell("trap '' XFSZ; head -c 5000 /dev/zero >file; wc -c <file");
    writing.folder = folder.path();
    writing.limits.file_size = 4000;
    EXPECT_EQ(run_program(writing, Wait(5min))->out, "4000\n");
}

TEST(RunProgram, HandsOnNeitherOpenFilesNorSignalSettings) {
    Descriptor const careless(open("/dev/null", O_RDONLY));  // as a library may, without O_CLOEXEC
    // An ignored signal stays ignored across exec, unlike one with a handler, so the child has to
    // reset it itself.
    auto const before = std::signal(SIGUSR1, SIG_IGN);
    auto const files = run_program({.path = "ls", .arguments = {"/proc/self/fd"}}, Wait(5min));
    auto const signals =
        run_program({.path = "grep", .arguments = {"-E", "Sig(Blk|Ign)", "/proc/self/status"}}, Wait(5min));
    std::signal(SIGUSR1, before);
    EXPECT_EQ(files->out, "0\n1\n2\n3\n");  // 3 is the folder that it lists
    // With SIGTERM blocked, a core could only be killed, and would leave its routes behind.
    EXPECT_EQ(signals->out, "SigBlk:\t0000000000000000\nSigIgn:\t0000000000000000\n");
}

TEST(RunProgram, KeepsAChildAwayFromOurTerminal) {
    // The sixth field of stat is the session id, which equals the process id just for the leader
    // of a session.
    auto result = run_program(shell("[ $(cut -d' ' -f6 /proc/$$/stat) = $$ ]"), Wait(5min));
    ASSERT_TRUE(result.ok()) << result.failure().full();
    EXPECT_EQ(result->code, 0) << "it doesn't lead a session of its own";
}

TEST(SiblingProgram, StaysInOurFolder) {
    EXPECT_EQ(sibling_program("core").take(),
              std::filesystem::read_symlink("/proc/self/exe").parent_path() / "core");
    // An absolute name would replace our folder when joined to it, and ".." would lead out of it.
    for (auto name : {"", "..", "../core", "/bin/sh"}) EXPECT_FALSE(sibling_program(name).ok()) << name;
}

TEST(RunProgram, PassesLargeTextsThroughAllStreamsAtOnce) {
    // Far more than a pipe holds, so tee would block on one stream if the other were read to its
    // end first. Both copies together, some 10 MB, stay below most_output.
    std::string text;
    while (text.size() < 5'000'000) text += "0123456789 and so on\n";
    auto program = shell("tee /dev/stderr");
    program.input = text;
    auto result = run_program(program, Wait(5min));
    ASSERT_TRUE(result.ok()) << result.failure().full();
    EXPECT_TRUE(result->out == text && result->err == text);
}

TEST(RunProgram, SaysWhyItCouldNotStart) {
    auto result = run_program({.path = "/nowhere/core"}, Wait());
    ASSERT_FALSE(result.ok());
    EXPECT_EQ(result.failure().full(), "failed to start \"/nowhere/core\": No such file or directory");
    EXPECT_EQ(result.failure().find<SystemError>()->code, ENOENT);

    // What can't be started in PATH isn't there either, as in a folder that the user may not enter.
    TemporaryFolder folder;
    // The file is created without permission to execute, so exec fails with EACCES, which is
    // reported as ENOENT for a name without a slash.
    std::ofstream(folder.path() / "a-tool");
    TemporaryEnvironment path{{"PATH", folder.path().c_str()}};
    EXPECT_EQ(run_program({.path = "a-tool"}, Wait()).failure().find<SystemError>()->code, ENOENT);
}

TEST(RunProgram, EndsWhatWritesWithoutEnd) {
    auto result = run_program(shell("yes"), Wait(5min), 100'000);
    ASSERT_FALSE(result.ok());
    EXPECT_EQ(result.failure().message(), "\"sh\" wrote more than 100000 bytes");
}

TEST(PausingProgram, WaitsForUsIfItPausesAndNeedNot) {
    // `read` takes the pause line from the input and `echo` prints it, at which start() returns.
    // Then cat blocks until finish() closes the input. The pause line itself is removed from the
    // output.
    std::string const script = "echo before; read line; echo $line; cat; echo after";
    for (auto const* pause : {"READY", "none"}) {
        auto const ends = std::string_view(pause) == "none";
        auto program = PausingProgram::start(shell(ends ? "echo before; echo after" : script), pause, Wait());
        ASSERT_TRUE(program);
        auto const run = program->finish(Wait());
        EXPECT_EQ(run->out, "before\nafter\n");
        EXPECT_EQ(run->code, 0);
    }
}

TEST(Child, IsKilledWithItsOwnChildrenWhenTheWaitEnds) {
    // `$!` is the process id of the sleep in the background, the grandchild that must die too.
    auto child = Child::start(shell("sleep 1000 & echo $!; wait")).take();
    Wait wait;
    pid_t grandchild = 0;
    auto end = child->follow(
        [&](Child::Stream, std::string_view line) {
            grandchild = std::stoi(std::string(line));
            wait.stop();
        },
        wait);
    ASSERT_FALSE(end.ok());
    EXPECT_TRUE(end.failure().find<Stopped>());
    EXPECT_TRUE(ends_soon(grandchild));
    EXPECT_TRUE(child->wait_for_end(Wait(5min)));
}

TEST(Child, HandsOnLinesAndThenItsEnd) {
    std::shared_ptr<Child> child;
    // It must outlive the thread that asked for it.
    std::thread([&] {
        // The sleep lets this thread end first. The kernel ties the death signal to the thread
        // that forked, so a child forked here would be killed before it printed.
        child = Child::start(shell("sleep 0.1; echo a; echo; echo b; kill $$")).take();
    }).join();
    std::vector<std::string> lines;
    auto end =
        child->follow([&](Child::Stream, std::string_view line) { lines.emplace_back(line); }, Wait(5min));
    ASSERT_TRUE(end.ok()) << end.failure().full();
    EXPECT_EQ(end->signal, SIGTERM);
    EXPECT_THAT(lines, ElementsAre("a", "", "b"));
    // follow() leaves the child unreaped, so its process id can't have passed to another process
    // yet.
    EXPECT_TRUE(child->kill().ok()) << "one that has ended counts as killed";
}

TEST(Child, HandsOnBothEndsOfAnEndlessLine) {
    auto const child =
        Child::start(shell("echo; printf begin; head -c 3000000 /dev/zero; echo end; echo next")).take();
    std::vector<std::string> lines;
    ASSERT_TRUE(
        child->follow([&](Child::Stream, std::string_view line) { lines.emplace_back(line); }, Wait(5min))
            .ok());
    // From 256 KiB on, an unfinished line is cut to its first 64 KiB and last 128 KiB, so it stays
    // far below a million bytes while both ends survive.
    EXPECT_THAT(lines,
                ElementsAre("", AllOf(StartsWith("begin"), EndsWith("end"), SizeIs(Lt(1'000'000u))), "next"));
}

// Run by the test below as a program of its own.
TEST(Child, DISABLED_StartOneAndBeKilled) {
    auto child = Child::start({.path = "sleep", .arguments = {"1000"}}).take();
    fmt::print("child {}\n", child->pid());
    // Into a pipe stdout is buffered, and SIGKILL would discard the line.
    fflush(stdout);
    // No destructor runs after this, so the child's end depends on the kernel's signal alone.
    raise(SIGKILL);
}

TEST(Child, DiesWithUsHoweverWeEnd) {
    auto run = run_program({.path = "/proc/self/exe",
                            .arguments = {"--gtest_also_run_disabled_tests",
                                          "--gtest_filter=Child.DISABLED_StartOneAndBeKilled"}},
                           Wait(5min));
    ASSERT_TRUE(run.ok()) << run.failure().full();
    EXPECT_EQ(run->code, std::nullopt);
    // The test framework prints lines of its own before this one. The id begins 6 characters on,
    // after "child ", and stoi() stops at the LF.
    auto at = run->out.find("child ");
    ASSERT_NE(at, std::string::npos) << run->out;
    EXPECT_TRUE(ends_soon(std::stoi(run->out.substr(at + 6))));
}

}  // namespace
}  // namespace tolmo
