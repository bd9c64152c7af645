/*
 * Tests profile scripts from end to end: nearly every case starts real engine processes and looks
 * at the result, the log or the processes left behind. The helpers run() and returning() keep the
 * cases to a script and its expected text, while outcome() and failure() show a failure without or
 * with its cause. engines() searches the whole machine, so the tests that use it need any earlier
 * engine to be gone and can't share the machine with another run.
 */
#include "brask-tolmo-profile-script/profile_script.h"

#include <csignal>
#include <filesystem>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/threads.h"
#include "data/json.h"
#include "tests/support/eventually.h"
#include "tests/support/file_facts.h"
#include "tests/support/log_capture.h"

namespace tolmo {
namespace {

using namespace std::literals;
using testing::ElementsAre;
using testing::IsEmpty;

// What main() returned, as JSON, or the failure without its cause, which is logged.
std::string outcome(ScriptRunResult const& run) {
    return run.result ? write_json(*run.result) : run.result.failure().message();
}

constexpr auto too_long = "Script execution failed: the script takes too long";

// The failure with its cause.
std::string failure(ScriptRunResult const& run) { return run.result ? "none" : run.result.failure().full(); }

// Five minutes are far more than the 30 seconds of run_profile_script(), so its own limits decide
// and not this wait.
ScriptRunResult run(std::string const& script, std::string_view config = "{}",
                    std::string const& name = "P") {
    return run_profile_script(script, read_json(config).take(), name, Wait(5min));
}

// Those in /proc that are alive; tests run on a machine of their own.
std::vector<std::filesystem::path> engines() {
    std::vector<std::filesystem::path> engines;
    for (auto const& entry : std::filesystem::directory_iterator("/proc")) {
        std::error_code gone;
        // An entry that is no process, or one that has just ended, gives an error and an empty
        // path, which matches nothing.
        if (std::filesystem::read_symlink(entry.path() / "exe", gone).filename() == "brask-tolmo-script")
            engines.push_back(entry.path());
    }
    return engines;
}

// The value becomes the body of an arrow function, so an object needs parentheses around it; bare
// braces would be read as a block.
std::string returning(std::string_view value) { return fmt::format("const main = config => {}", value); }

TEST(RunScript, EditsAConfiguration) {
    struct Case {
        std::string script, config, outcome;
    };
    // The text of length 4 is `a`, a NUL and the two halves of an emoji; members that are
    // undefined or functions vanish, as in JSON. Half an emoji returns as U+FFFD, while an escaped
    // backslash before `ud83d` must stay plain text. The script that breaks JSON.stringify and the
    // prototypes shows that the engine doesn't depend on what a script can replace. The raw NUL
    // shows that scripts travel by size, and the closing comment that the call to main() still
    // follows it.
    for (auto const& [script, config, expected] : std::vector<Case>{
             {"function main(config) { config.mode = 'rule'; delete config.port; return config }",
              R"({"port":1,"rules":["A"]})", R"({"rules":["A"],"mode":"rule"})"},
             {returning("({b: {d: 1, c: 2}, a: [{z: 1, y: 1.5}]})"), "{}",
              R"({"b":{"d":1,"c":2},"a":[{"z":1,"y":1.5}]})"},
             {returning("({})"), "{}", "{}"},
             {returning("({text: __tolmo_config__.text.length, gone: undefined, f() {}})"),
              R"({"text":"a\u0000\ud83d\ude00"})", R"({"text":4})"},
             {returning("({half: '😀'.slice(0, 1), text: '\\\\ud83d \\0', ...config})"),
              R"({"a":"\u0000é😀"})", R"({"half":"�","text":"\\ud83d \u0000","a":"\u0000é😀"})"},
             {"Object.prototype.toJSON = () => 1; Array.prototype.push = null; JSON.stringify = null;"
              "function main(config) { delete Object.prototype.toJSON; return config }",
              R"({"__proto__":{"a":1}})", R"({"__proto__":{"a":1}})"},
             {"const main = () => ({raw: '\0'.length})"s, "{}", R"({"raw":1})"},
             {"function main() { return {list: [Array(3).fill(1)]} } // a comment", "{}",
              R"({"list":[[1,1,1]]})"},
         }) {
        SCOPED_TRACE(script);
        EXPECT_EQ(outcome(run(script, config)), expected);
    }
}

TEST(RunScript, PassesLongListsWhole) {
    std::vector<Value> items;
    // 1234 items are no multiple of the 500 that fit in a piece, the 1500 below are: both a partly
    // filled last piece and a full one get joined.
    for (int i = 0; i < 1234; ++i) items.push_back(i);
    std::vector<Value> const same(1500, "same");
    Mapping config{{"all-same", List(same)}, {"long", List(items)}, {"short", List::of(1, 2)}};
    // If the script saw only part of the list, main() would return false and the run would fail.
    auto result =
        run_profile_script(returning("config.long.length == 1234 && config"), config, "", Wait(5min)).result;
    ASSERT_TRUE(result) << result.failure().full();
    EXPECT_EQ(*result, config);
}

TEST(RunScript, SaysWhatWentWrong) {
    constexpr auto no_object = "main function should return object";
    constexpr auto failed = "Script execution failed";
    struct Case {
        std::string script, outcome, logged;
    };
    // An empty `logged` means that nothing may be logged. The async function returns a promise,
    // which is no configuration although it is an object. `a[0].push(a)` makes a list that
    // contains itself, which JSON can't express. The script with the open brace has three lines,
    // and its error must name the third, not one of the code wrapped around it.
    for (auto const& [script, expected, logged] : std::vector<Case>{
             {returning("undefined"), no_object, ""},
             {returning("null"), no_object, ""},
             {returning("'a text'"), no_object, ""},
             {returning("Symbol()"), no_object, ""},
             {returning("main"), no_object, ""},
             {"async function main(config) { return config }", no_object, ""},
             {returning("'__error_flag__ boom '"), failed, "boom"},
             {returning("[1]"), failed, "the configuration must be an object"},
             {returning("({a: 1n})"), failed, "TypeError: "},
             {returning("({self: globalThis.a = [[]], b: a[0].push(a)})"), failed, "TypeError: "},
             {"function main() { throw 'boom' }", failed, "boom"},
             {"function main() { throw null }", failed, "null"},
             {"const x = 1", failed, "ReferenceError: "},
             {"function main( {", failed, "SyntaxError: "},
             {"function main(config) {\n  if (config) {\n}", failed,
              "SyntaxError: Unexpected end of script (line 3)"},
             {returning("main(config)"), failed, "RangeError: "},
             {"__tolmo_log__()", failed, "Missing level argument"},
             {"__tolmo_log__('a')", failed, "Missing data argument"},
             {"__tolmo_log__('a', '\\ud83d')", failed, "Failed to convert data to string"},
         }) {
        SCOPED_TRACE(script);
        LogCapture log;
        EXPECT_EQ(outcome(run(script)), expected);
        // Only the beginning is compared, as the engine's wording and the line may follow.
        if (logged.empty())
            EXPECT_THAT(log.lines(), IsEmpty());
        else
            EXPECT_THAT(log.lines(),
                        ElementsAre(testing::StartsWith("ERROR [Config] Script execution error: " + logged)));
    }
}

TEST(RunScript, KeepsWhatAScriptWrites) {
    // main() throws at the end, so this also shows that the entries of a failed run are kept.
    auto entries =
        run("console.log('x', 'y'); console.table(); console.warn({a: 1}); __tolmo_log__(1, null, 2);"
            "function main() { console.error(__tolmo_log__.length); throw 1 }")
            .logs;
    // The console passes on its first argument only, as indented JSON; without one, JSON.stringify
    // gives undefined, which is logged as that word. __tolmo_log__ turns its arguments into texts
    // and ignores a third.
    EXPECT_THAT(entries, ElementsAre(ScriptLogEntry{"log", "\"x\""}, ScriptLogEntry{"table", "undefined"},
                                     ScriptLogEntry{"warn", "{\n  \"a\": 1\n}"}, ScriptLogEntry{"1", "null"},
                                     ScriptLogEntry{"error", "2"}));
}

TEST(RunScript, LimitsWhatAScriptWrites) {
    // The loop uses up all 1000 entries, so the call in main() is the 1001st. The refusal can be
    // caught, and it is a plain string, as the JSON shows.
    auto entries =
        run("for (let i = 0; i < 1000; ++i) __tolmo_log__('', '');"
            "const main = () => { try { console.log('') } catch (refused) { return {refused} } }");
    EXPECT_EQ(outcome(entries), R"({"refused":"Maximum number of log outputs exceeded"})");
    EXPECT_EQ(entries.logs.size(), 1000);

    // Bytes of UTF-8 count, and the level counts too: 524287 times two, plus one for `l`, is
    // 1,048,575. `ab` would make 1,048,577 and is refused; `a` makes exactly 1,048,576 and fits,
    // so a refused entry uses up nothing.
    auto bytes =
        run("const text = 'é'.repeat(524287); __tolmo_log__('l', text); let refused;"
            "try { __tolmo_log__('', 'ab') } catch (error) { refused = error }"
            "__tolmo_log__('', 'a'); const main = () => ({refused})");
    EXPECT_EQ(outcome(bytes), R"({"refused":"Maximum output size exceeded"})");
    EXPECT_EQ(bytes.logs.size(), 2);
}

TEST(RunScript, HandsOverTheProfilesName) {
    constexpr auto too_long = "Name parameter too long";
    std::string const script = "const main = (config, name) => ({name})";
    // The first name holds what could end or change a JavaScript literal: quotes, a backslash,
    // line breaks and a template's `${x}`. The second is as long as a name may be.
    for (auto const& name : std::vector{"it's \\ \"a\"\n\r`${x}` é😀"s, std::string(1024, 'x')})
        EXPECT_EQ(outcome(run(script, "{}", name)), write_json(Mapping{{"name", name}}));
    // 1024 bytes as given, but the quote is escaped, which makes 1025.
    EXPECT_EQ(outcome(run(script, "{}", std::string(1023, 'x') + "'")), too_long);
    EXPECT_EQ(outcome(run(script, "{}", std::string(1025, 'x'))), too_long);
}

TEST(RunScript, RefusesTooMuch) {
    // One member: its key, four more, the text and its quotes.
    auto config = [](std::size_t size) { return Mapping{{"a", std::string(size - 7, 'x')}}; };
    auto run = [&](std::string const& script, std::size_t size) {
        auto const run = run_profile_script(script, config(size), "", Wait(5min));
        return run.result ? "accepted" : run.result.failure().message();
    };
    // One byte above the limit, then exactly at it.
    EXPECT_EQ(run(returning("config"), 10'485'761), "Configuration size exceeds maximum allowed size");
    EXPECT_EQ(run(returning("config"), 10'485'760), "accepted");
    // The input just fits, and the added `x` takes only the result over the limit.
    EXPECT_EQ(run(returning("({a: config.a + 'x'})"), 10'485'760),
              "Script result exceeds maximum allowed size");
}

TEST(RunScript, EndsWhateverAScriptDoes) {
    struct Case {
        std::string script, failure;
    };
    // Each script gets stuck in another place: in a `finally`, in promise callbacks that go on
    // without end, in a loop that swallows the refusals of the log, or in a getter that runs only
    // while the result is turned into JSON, after main() has returned. The last two use up memory
    // and the size allowed for a result.
    std::vector<Case> const cases{
        {"while (true) {}", too_long},
        {"try { while (true) {} } finally { while (true) {} }", too_long},
        {"(function next() { Promise.resolve().then(next) })(); const main = config => config", too_long},
        {"while (true) try { console.log('') } catch {}", too_long},
        {returning("({get slow() { while (true) {} }})"), too_long},
        {"const all = []; while (true) all.push(Array(1e6).fill(1))",
         "Script execution failed: the script takes too much memory"},
        {returning("({long: 'x'.repeat(2e8)})"), "Script result exceeds maximum allowed size"},
    };
    ThreadPool pool("test");
    std::vector<Pending<ScriptRunResult>> runs;
    // The tasks hold references into `cases`, which is declared before the pool and so outlives
    // it.
    for (auto const& test : cases)
        runs.push_back(
            in_background(pool, [&] { return run_profile_script(test.script, Mapping(), "", Wait(5min)); }));
    for (std::size_t i = 0; i < cases.size(); ++i) {
        auto const run = *runs[i].get(Wait(5min));
        // On a busy machine, the limit by the clock may come first.
        EXPECT_THAT(failure(run), testing::AnyOf(cases[i].failure, "script execution timed out after 30s"))
            << cases[i].script;
    }
    // Once the results are there, no engine may remain, not even of a script that would have run
    // forever.
    EXPECT_THAT(engines(), IsEmpty());
}

// As on a slow disk, which takes long to bring the engine's libraries.
TEST(RunScript, MayBeHeldUp) {
    // The engine is stopped for five seconds, longer than the four seconds of processor time a
    // script has. It must still succeed, since a stopped process uses none.
    ThreadPool pool("test");
    auto running = in_background(pool, [] {
        return run("for (const end = Date.now() + 1000; Date.now() < end;); const main = () => ({})");
    });
    // The signal needs a single engine to go to; the name of its folder in /proc is the process
    // number.
    ASSERT_TRUE(eventually([] { return engines().size() == 1; }));
    auto const engine = std::stoi(engines()[0].filename());
    kill(engine, SIGSTOP);
    sleep_for(5s, Wait());
    kill(engine, SIGCONT);
    EXPECT_EQ(outcome(*running.get(Wait(5min))), "{}");
}

TEST(RunScript, RunsInASandboxWithoutOurEnvironment) {
    Wait wait;
    ThreadPool pool("test");
    auto running = in_background(
        pool, [&] { return run_profile_script("while (true) {}", Mapping(), "", wait).result.ok(); });
    // Waits, because the engine confines itself only after it has started. 2 is the kernel's
    // number for a seccomp filter in force.
    EXPECT_TRUE(eventually([] {
        auto const all = engines();
        return all.size() == 1 && content(all[0] / "status").contains("Seccomp:\t2\n");
    }));
    // Linux shows the environment a process was started with here, so the variables that the
    // engine sets for itself don't appear.
    for (auto const& engine : engines()) EXPECT_EQ(content(engine / "environ"), "");
    // The script would run on until its limit. The task uses `wait` by reference, so its end is
    // awaited before the test returns.
    wait.stop();
    running.get(Wait(5min));
}

TEST(RunScript, EndsWithItsCaller) {
    Wait wait(200ms);
    // The caller's 200 milliseconds end long before the script's own limits, so the failure must
    // be that of the wait, and the engine must be gone when the call returns.
    auto result = run_profile_script("while (true) {}", Mapping(), "", wait).result;
    EXPECT_TRUE(!result && result.failure().find<TimedOut>());
    EXPECT_THAT(engines(), IsEmpty());
}

TEST(CheckScript, SaysWhetherThereIsAMain) {
    struct Case {
        std::string script, outcome;
    };
    // The outcomes are regular expressions that must match the whole text. `const main = 1` lacks
    // a main because only a function counts. A check has no __tolmo_config__, so touching it at
    // the top level is an error, and a thrown text has no line to report.
    for (auto const& [script, expected] : std::vector<Case>{
             {"function main() {}", "has main"},
             {"console.log(1, 2); const main = () => 1", "has main"},
             {"let x = 1", "lacks main"},
             {"const main = 1", "lacks main"},
             {"", "lacks main"},
             {"function main() {\n  return x y\n}", R"(SyntaxError: .* \(line 2\))"},
             {"__tolmo_config__.x = 1; function main() {}",
              R"(ReferenceError: .*__tolmo_config__.* \(line 1\))"},
             {"throw 'boom'", "boom"},
         }) {
        SCOPED_TRACE(script);
        auto check = validate_profile_script(script, Wait(5min));
        EXPECT_THAT(check ? check->lacks_main ? "lacks main" : "has main" : check.failure().full(),
                    testing::MatchesRegex(expected));
    }
    // The wait ends before the processor time does, and its TimedOut must still be found under the
    // context added to it.
    EXPECT_TRUE(validate_profile_script("while (true) {}", Wait(200ms)).failure().find<TimedOut>());
}

}  // namespace
}  // namespace tolmo
