/*
 * Tests how outcomes are worded and classified, and how the validator checks profile files and the
 * runtime configuration. Most tests put a small shell script where the core is looked for, so that
 * each decides what the core prints and how it exits. Results are compared as JSON, which covers
 * status, kind, message and fault at once. The fixture for the runtime configuration also has the
 * script note its arguments, which tells how often the core was really started.
 */
#include <fstream>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/files.h"
#include "core/validate/geo_data.h"
#include "core/validate/validator.h"
#include "platform/child.h"
#include "tests/support/geo_data.h"
#include "tests/support/log_capture.h"
#include "tests/support/temporary_environment.h"
#include "tests/support/temporary_folder.h"
#include "utils/dirs.h"

namespace tolmo {
namespace {

using namespace std::literals;
using testing::ElementsAre;
using testing::HasSubstr;

TEST(ValidationOutcome, SaysWhatItIsToThePageAndToPeople) {
    struct Case {
        ValidationOutcome outcome;
        std::string json, text;
    };
    // The empty braces make a Valid, the first alternative of the variant. An invalid outcome
    // without a fault has no "fault" key at all, rather than a null.
    for (auto const& [outcome, json, text] : std::vector<Case>{
             {{}, R"({"status":"valid"})", "configuration is valid"},
             {ValidationOutcome::invalid("File not found: \"x\""),
              R"({"status":"invalid","kind":"fileMissing","message":"File not found: \"x\""})",
              "File not found: \"x\""},
             {validation::Skipped{ValidationSkipReason::Exiting},
              R"({"status":"skipped","reason":"exiting"})",
              "Configuration validation skipped: application is exiting"},
             {validation::Skipped{ValidationSkipReason::Debounced},
              R"({"status":"skipped","reason":"debounced"})", "Configuration validation skipped: debounced"},
             {validation::Busy{}, R"({"status":"busy"})", "Configuration validation is already running"},
         }) {
        EXPECT_EQ(write_json(outcome), json);
        EXPECT_EQ(outcome.text(), text);
    }
}

TEST(ValidationOutcome, KindFollowsFromTheText) {
    using enum ValidationErrorKind;
    // Several texts carry two signs and so pin down the order of the table: "failed to read it:
    // YAML syntax error" is FileRead because reading comes before syntax there, and a message on
    // mapping values is YamlMapping although it also says "YAML syntax error".
    for (auto [text, kind] : std::initializer_list<std::pair<char const*, ValidationErrorKind>>{
             {"", CoreRejected},
             {"FILE NOT FOUND", FileMissing},
             {"failed to read it: YAML syntax error", FileRead},
             {"Script syntax error: syntax check timed out", ScriptSyntax},
             {"Script must contain a main function", ScriptMissingMain},
             {"YAML syntax error: mapping values are not allowed in this context", YamlMapping},
             {"YAML syntax error: did not find expected key", YamlSyntax},
             {"连接超时", Timeout},
             {"Terminated", ProcessTerminated},
             {"level=fatal", CoreRejected},
         })
        EXPECT_EQ(classify(text), kind) << text;
}

// A shell script in the place of the core, beside this program, where the core is looked for.
class ValidatorTest : public testing::Test {
protected:
    // The script lies beside the test program, not in the temporary folder, so nothing else would
    // remove it.
    ~ValidatorTest() override { std::filesystem::remove(core_); }

    void core_does(std::string const& script) {
        // The stream is a temporary, closed at the end of this statement, so the script is
        // complete before it can be run.
        std::ofstream(core_) << "#!/bin/sh\n" << script << "\n";
        std::filesystem::permissions(core_, std::filesystem::perms::owner_all);
    }
    std::string write(std::string const& name, std::string const& text) {
        auto file = home_.path() / name;
        std::ofstream(file) << text;
        return file;
    }
    // The outcome as JSON, or the failure in all its parts.
    static std::string shown(Result<ValidationOutcome> const& outcome) {
        return outcome ? write_json(*outcome) : outcome.failure().full();
    }
    // Skips the preparation of files and the lock, and asks for a single run of the core.
    std::string ask_core(std::string const& file) {
        return shown(validator_.run_core_config_check(file, check_home_, Wait(5min)));
    }
    std::string check(std::string const& name, std::string const& text, bool is_merge_file = false) {
        return shown(validator_.validate_profile_file(write(name, text), is_merge_file, Wait(5min)));
    }

    // The order of these members matters. The environment needs the folder's path, the folders
    // looked up below need the changed environment, and core_ needs core_name_. The validator
    // comes last, as it refers to the others.
    TemporaryFolder home_;
    TemporaryEnvironment environment_{{"XDG_DATA_HOME", home_.path().c_str()}};
    std::string core_name_ = "core-of-validate-test";
    std::filesystem::path const check_home_ = prepare_home_for_check(geo_data_folder("")).take();
    // Fixed when the test starts: a test that changes core_name_ later leaves this path, and so
    // what the destructor removes, as it was.
    std::filesystem::path core_ = sibling_program(core_name_).take();
    std::atomic<bool> exiting_ = false;
    int prepared_ = 0;
    // The name is asked for at each use, so a test can switch cores by setting core_name_.
    Validator validator_{{exiting_, [this] { return core_name_; }, [this](Wait const&) { ++prepared_; }}};
};

constexpr auto valid = R"({"status":"valid"})";
// Message and fault go in as they are, so they must already be escaped for JSON: "\\n" here is a
// newline in the message. A fault brings its own leading comma.
std::string invalid(std::string_view kind, std::string_view message, std::string_view fault = "") {
    return fmt::format(R"({{"status":"invalid","kind":"{}","message":"{}"{}}})", kind, message, fault);
}

TEST_F(ValidatorTest, AsksTheCore) {
    struct Case {
        std::string core, outcome;
    };
    // The first four scripts exit with 0, so only what they write to stderr can make them invalid:
    // "level=fatal" counts there but not on stdout, and "FAT" alone doesn't count. Further down, a
    // killed core is processTerminated even if it printed "timeout", so the kind doesn't follow
    // from the text there. A panic is cut to its first line, without the goroutines, and its
    // reason is also given as "said". The script that prints XDG_DATA_HOME shows that the core
    // doesn't inherit this variable.
    for (auto const& [core, outcome] : std::vector<Case>{
             {"echo level=fatal", valid},
             {"printf FAT >&2", valid},
             {"echo all is well; echo 'level=fatal msg=no' >&2", invalid("coreRejected", "all is well\\n")},
             {"echo 'Parse config error' >&2", invalid("coreRejected", "Parse config error\\n")},
             {"printf 'one\\ntwo'; exit 1", invalid("coreRejected", "one\\ntwo\\n")},
             {"printf '\\377'; echo reason >&2; exit 1",
              invalid("coreRejected", "", R"(,"fault":{"kind":"rejectedWithoutReason"})")},
             {"echo https://a/?token=hush >&2; exit 1", invalid("coreRejected", "https://a/?token=***\\n")},
             {"echo start; printf 'x\\npanic: no regexp\\n\\ngoroutine 1' >&2; exit 2",
              invalid("coreRejected", "start\\npanic: no regexp",
                      R"(,"fault":{"kind":"coreRejected","values":{"said":"no regexp"}})")},
             {"echo \"knows $XDG_DATA_HOME\"; exit 1", invalid("coreRejected", "knows \\n")},
             {"exit 3", invalid("coreRejected", "验证进程异常退出，退出码: 3",
                                R"(,"fault":{"kind":"processTerminated"})")},
             {"echo timeout; kill -9 $$", invalid("processTerminated", "timeout\\n")},
             {"kill -9 $$", invalid("processTerminated",
                                    "验证进程被终止，请检查是否有安全软件阻止了内核运行，或电脑 "
                                    "CPU/运行环境是否支持该内核程序。")},
         }) {
        SCOPED_TRACE(core);
        core_does(core);
        EXPECT_EQ(ask_core("x.yaml"), outcome);
    }
}

TEST_F(ValidatorTest, GivesTheCoreItsFolderAndTheFile) {
    core_does("echo \"$@\"; printf ab >&2; exit 1");
    LogCapture log;
    // It may quote its folder, and users know only the one in which it runs.
    auto folder = core_home_dir().take().string();
    // The core is really given the check's own folder, as the log below shows, but the message
    // names the core's home instead.
    EXPECT_EQ(ask_core("/a b.yaml"),
              invalid("coreRejected", fmt::format("-t -d {} -f /a b.yaml\\n", folder)));
    EXPECT_THAT(
        log.lines(),
        ElementsAre("INFO [Validate] 开始验证配置文件: /a b.yaml", "INFO [Validate] 使用内核: " + core_name_,
                    "INFO [Validate] 验证目录: " + check_home_.string(),
                    "INFO [Validate] -------- 验证结果 --------", "INFO [Validate] stderr输出:\n[97, 98, 10]",
                    "INFO [Validate] 发现错误，开始处理错误信息",
                    "INFO [Validate] -------- 验证结束 --------"));
}

TEST_F(ValidatorTest, BelievesTheCore) {
    // Runs the core of this name, which must lie beside the test program, instead of a script.
    core_name_ = "tolmo-mihomo";
    std::string const node = "{name: a, type: direct}";
    EXPECT_EQ(check("a.yaml", fmt::format("mode: rule\nproxies: [{}]\n", node)), valid);
    // The same node twice means a name taken twice, which the core refuses.
    EXPECT_THAT(check("a.yaml", fmt::format("mode: rule\nproxies: [{0}, {0}]\n", node)),
                HasSubstr(R"("kind":"coreRejected")"));
}

TEST_F(ValidatorTest, FailsWithoutACore) {
    // No script has been written yet, so the place of the core is empty.
    EXPECT_EQ(ask_core("x.yaml"),
              fmt::format("failed to build validation command for core {}: there is no core in {}",
                          core_name_, core_.parent_path().string()));
    // A name that leads out of the program's folder must fail too, even where such a program
    // exists.
    core_name_ = "../../bin/sh";
    EXPECT_THAT(ask_core("x.yaml"),
                testing::StartsWith("failed to build validation command for core ../../bin/sh: "));
}

TEST_F(ValidatorTest, ChecksEachFileInItsWay) {
    // This core rejects whatever it is given, so the message "core" proves that a file went to the
    // core, and other outcomes that it was checked as a script.
    core_does("echo core; exit 1");
    auto const by_core = invalid("coreRejected", "core\\n");
    auto const no_main = invalid("scriptMissingMain", "Script must contain a main function");
    struct Case {
        std::string name, text, outcome;
    };
    // The extension decides first, in upper or lower case: script text in "a.YAML" still goes to
    // the core. A file called ".yaml" has no extension, so like "a" it is judged by its content.
    // There, "let x = 1" is taken for a script, but "let x = {a: 1}" is not.
    for (auto const& [name, text, outcome] : std::vector<Case>{
             {"a.YAML", "function main() {}", by_core},
             {"a.js", "function main() {}", valid},
             {"a.JS", "let x = 1", no_main},
             {"a.js", "throw 'boom'", invalid("scriptSyntax", "Script syntax error: boom")},
             {"a.js", "\xff", invalid("fileRead", "Failed to read script file: *")},
             {".yaml", "let x = 1", no_main},
             {"a", "let x = 1", no_main},
             {"a", "let x = {a: 1}", by_core},
             {"a", "function main() { return {a: 1} }", valid},
             {"a", "let x = 1\n  - item", by_core},
             {"a", "", by_core},
             {"a", "\xff", by_core},
         }) {
        SCOPED_TRACE(name + ": " + text);
        auto found = check(name, text);
        while (found.contains("timed out")) found = check(name, text);  // the machine is too busy
        // A star stands for an ending that isn't compared, here the reason why the file couldn't
        // be read.
        if (auto star = outcome.find('*'); star != outcome.npos)
            EXPECT_THAT(found, testing::StartsWith(outcome.substr(0, star)));
        else
            EXPECT_EQ(found, outcome);
    }
    // One for each of the 12 cases, and more if some were repeated above.
    EXPECT_GE(prepared_, 12);
}

TEST_F(ValidatorTest, LooksOnlyAtTheSyntaxOfMergeDocuments) {
    // There is no core in this test, so these can only be valid if none is asked. A list passes as
    // well, although it is no mapping.
    for (std::string text : {"# nothing yet\n", "- a list", "a: {b: [1]}"})
        EXPECT_EQ(check("m.yaml", text, true), valid);
    EXPECT_THAT(check("m.yaml", "a: [1", true), HasSubstr(R"("yamlSyntax","message":"YAML syntax error: )"));
    EXPECT_THAT(check("m.yaml", "a: b: c", true),
                HasSubstr(R"("yamlMapping","message":"YAML syntax error: )"));
    EXPECT_THAT(check("m.yaml", "\xff", true), HasSubstr(R"("fileRead","message":"Failed to read file: )"));
    EXPECT_EQ(prepared_, 0);
}

TEST_F(ValidatorTest, GivesAScriptFiveSeconds) {
    // Moves the program's clock instead of waiting. The short sleep lets the check begin first,
    // since time that passes before it has set its limit wouldn't count against it.
    std::jthread time([] {
        std::this_thread::sleep_for(100ms);
        Clock::pass(5s);
    });
    EXPECT_EQ(check("a.js", "while (true) {}"),
              invalid("scriptSyntax", "Script syntax error: syntax check timed out"));
}

TEST_F(ValidatorTest, TouchesNothingWhileTheProgramEnds) {
    // First without exiting, to show that this file would otherwise be reported as missing. The
    // skipped outcome below therefore means that the file wasn't even looked for.
    EXPECT_EQ(shown(validator_.validate_profile_file("/nowhere", true, Wait(5min))),
              invalid("fileMissing", "File not found: /nowhere"));
    exiting_ = true;
    constexpr auto skipped = R"({"status":"skipped","reason":"exiting"})";
    EXPECT_EQ(shown(validator_.validate_profile_file("/nowhere", true, Wait(5min))), skipped);
    // There is no core either, which would be a failure if the program weren't exiting.
    EXPECT_EQ(ask_core("/nowhere"), skipped);
}

class RuntimeValidation : public ValidatorTest {
protected:
    // The members are set by now, so the folder's path is known. The copy to check is saved in it.
    RuntimeValidation() { create_directories(folder_); }

    void core_notes_its_arguments_and(std::string const& script) {
        // Appends, so that the calls of several runs add up. Writing the script anew also changes
        // the core's file, which counts as another core.
        core_does(fmt::format("echo \"$@\" >> {}; {}", calls_.string(), script));
    }
    // How often the core has been started with what it should be.
    std::ptrdiff_t starts() const {
        auto line = fmt::format("-t -d {} -f {}\n", check_home_.string(), copy_.string());
        auto calls = read_text(calls_).value_or("");
        std::ptrdiff_t count = 0;
        // Takes off one expected line after another. A start with other arguments stops the loop
        // and is left over for the check below. Before the first start there is no file, which
        // counts as 0.
        for (; calls.starts_with(line); ++count) calls.erase(0, line.size());
        EXPECT_EQ(calls, "");
        return count;
    }
    std::string validate(std::string_view yaml, Wait const& wait = Wait(5min)) {
        // Makes a new string each time, so a repeated text is recognised by its content, not by
        // its address.
        return shown(validator_.validate_runtime_config(std::make_shared<std::string const>(yaml), wait));
    }

    std::filesystem::path const folder_ = app_home_dir().take();
    std::filesystem::path const core_home_ = core_home_dir().take();
    std::filesystem::path const copy_ = folder_ / "brask-tolmo-check.yaml";
    std::filesystem::path const calls_ = home_.path() / "calls";
};

TEST_F(RuntimeValidation, AsksTheCoreOnlyForNews) {
    core_notes_its_arguments_and("exit 0");
    auto change_geodata = [&] { std::ofstream(core_home_ / "geoip.dat") << some_lists("x", '\n'); };
    auto upgrade_core = [&] { core_notes_its_arguments_and("exit  0"); };
    struct Case {
        std::string_view yaml;
        std::function<void()> before;
        int starts;
    };
    // The starts add up over the cases. The second text equals the first, so the count stays 1;
    // one more newline makes it 2, new geodata 3 and a changed core 4. The last text differs from
    // the one before only in mode, allow-lan and port, which doesn't start the core again.
    for (auto const& [yaml, before, expected] : std::vector<Case>{
             {"a: 1\n", {}, 1},
             {"a: 1\n", {}, 1},
             {"a: 1\n\n", {}, 2},
             {"a: 1\n\n", change_geodata, 3},
             {"a: 1\n\n", upgrade_core, 4},
             {"a: 1\n\n", {}, 4},
             {"mode: global\nallow-lan: true\na: 1\nport: 0\n\n", {}, 4},
         }) {
        if (before) before();
        EXPECT_EQ(validate(yaml), valid);
        EXPECT_EQ(starts(), expected);
        EXPECT_FALSE(exists(copy_));
    }
    // Once in each of the 7 cases, also in those that didn't need the core.
    EXPECT_EQ(prepared_, 7);

    // Stands for the next run of the program. It accepts the text without starting the core, so
    // what was valid outlives the validator that found it. But must_check_again then says that
    // this was only remembered, and the check after it starts the core a fifth time.
    Validator next_start({exiting_, [this] { return core_name_; }, [](Wait const&) {}});
    auto const yaml = std::make_shared<std::string const>("a: 1\n\n");
    EXPECT_EQ(shown(next_start.validate_runtime_config(yaml, Wait(5min))), valid);
    EXPECT_EQ(starts(), 4);
    EXPECT_TRUE(next_start.must_check_again());
    EXPECT_EQ(shown(next_start.validate_runtime_config(yaml, Wait(5min))), valid);
    EXPECT_EQ(starts(), 5);
    EXPECT_FALSE(next_start.must_check_again());
}

TEST_F(RuntimeValidation, KeepsOnlyWhatTheCoreRejects) {
    core_notes_its_arguments_and("echo no; exit 1");
    constexpr auto yaml = "a: 1\n\n# the end";
    // The same text twice starts the core twice: a rejection isn't remembered, unlike a success.
    for (int starts_expected : {1, 2}) {
        EXPECT_EQ(validate(yaml), invalid("coreRejected", "no\\n"));
        EXPECT_EQ(starts(), starts_expected);
        // The copy has the text unchanged, down to the comment at its end.
        EXPECT_EQ(read_text(copy_).take(), yaml);
    }
    exiting_ = true;
    EXPECT_EQ(validate("b: 1"), R"({"status":"skipped","reason":"exiting"})");
    EXPECT_FALSE(exists(copy_));
}

TEST_F(RuntimeValidation, IsLeftForLaterIfItTakesLongerThanItMay) {
    // Far longer than the 100 ms that this validator allows, while the caller's own wait of 5
    // minutes goes on.
    core_does("sleep 30");
    std::shared_ptr<std::string const> late;
    Validator starting({.exiting = exiting_,
                        .core_name = [this] { return core_name_; },
                        .prepare_files = [](Wait const&) {},
                        .time_limit = [] { return 100ms; },
                        .on_late_check = [&](auto yaml) { late = yaml; }});
    auto const yaml = std::make_shared<std::string const>("a: 1");
    EXPECT_THAT(shown(starting.validate_runtime_config(yaml, Wait(5min))), HasSubstr("\"kind\":\"timeout\""));
    // Compares the pointers: the callback gets the caller's own string. It must hold before the
    // string is used below.
    ASSERT_EQ(late, yaml);
    // The fifth argument is the file, after -t, -d, the folder and -f. The core accepts it only if
    // it holds the late text.
    core_notes_its_arguments_and("grep -q 'a: 1' \"$5\"");
    EXPECT_EQ(shown(starting.finish_late_check(*late, Wait(5min))), valid);
    // Forgets the calls so far, so that the count below starts at 0. The other validator must then
    // know of the late check's success.
    std::filesystem::remove(calls_);
    EXPECT_EQ(validate("a: 1"), valid);
    EXPECT_EQ(starts(), 0) << "a second check";
}

TEST_F(RuntimeValidation, IsMadeOneAtATime) {
    core_notes_its_arguments_and("sleep 30");
    // Declared before the thread that uses it, so that it outlives it.
    Wait first;
    std::jthread running([&] { EXPECT_EQ(validate("a: 1", first), Stopped().message()); });
    while (!exists(calls_)) std::this_thread::sleep_for(1ms);
    EXPECT_EQ(validate("b: 1"), R"({"status":"busy"})");
    EXPECT_EQ(read_text(copy_).take(), "a: 1");
    first.stop();
    // The first check must be over before the script is replaced, and before another check can get
    // the lock.
    running.join();

    core_does("exit 0");
    EXPECT_EQ(validate("b: 1"), valid);
    // A folder in the place of the copy makes saving fail. The valid outcome after its removal
    // shows that the failed check has released the lock.
    create_directory(copy_);
    EXPECT_THAT(validate("c: 1"), HasSubstr("brask-tolmo-check.yaml"));
    std::filesystem::remove(copy_);
    EXPECT_EQ(validate("c: 1"), valid);
}

}  // namespace
}  // namespace tolmo
