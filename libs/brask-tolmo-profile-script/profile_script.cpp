/*
 * Runs a profile script in the engine process and turns the answer into a configuration or a
 * failure. run_profile_script() checks the sizes, cuts the configuration into pieces, wraps the
 * script with call_main() and sends both through ask_engine(); read_config() then joins the
 * returned pieces with those that were sent. validate_profile_script() takes the same way without
 * a configuration, and also serves to find the line of an error that the wrapping has blurred.
 * Both share the message format of protocol.h.
 */
#include "brask-tolmo-profile-script/profile_script.h"

#include "base/broken_line.h"
#include "base/number.h"
#include "base/white_space.h"
#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-profile-script/config_pieces.h"
#include "brask-tolmo-profile-script/json_size.h"
#include "data/json.h"
#include "platform/child.h"

namespace tolmo {

namespace {

using namespace std::chrono_literals;
using engine::Outcome;

constexpr auto most_time = 30s;  // by the clock; the engine limits the script's processor time
// Counted after escaping, so a quote in the name takes two bytes.
constexpr std::size_t most_name_bytes = 1024;
// call_main() spells the same text inside its template; change both together.
constexpr std::string_view error_flag = "__error_flag__";
constexpr auto too_large = "Script result exceeds maximum allowed size";

constexpr std::string_view console = R"(var console = Object.freeze({
        log(data){__tolmo_log__("log",JSON.stringify(data, null, 2))},
        info(data){__tolmo_log__("info",JSON.stringify(data, null, 2))},
        error(data){__tolmo_log__("error",JSON.stringify(data, null, 2))},
        debug(data){__tolmo_log__("debug",JSON.stringify(data, null, 2))},
        warn(data){__tolmo_log__("warn",JSON.stringify(data, null, 2))},
        table(data){__tolmo_log__("table",JSON.stringify(data, null, 2))},
      });)";
static_assert(console.size() == 481);
// A check sends no configuration, so the engine binds no __tolmo_log__ and these methods must not
// call it. They take whatever arguments come and drop them.
constexpr std::string_view silent_console =
    "var console = Object.freeze({log(...data){},info(...data){},error(...data){},debug(...data){},"
    "warn(...data){},table(...data){}});";

// Makes the name fit between single quotes in JavaScript: it's becomes it\'s. A raw line break
// would end the literal with a syntax error.
std::string escaped(std::string_view name) {
    std::string result;
    for (char c : name) {
        if (c == '\\' || c == '\'') result += '\\';
        if (c == '\n')
            result += "\\n";
        else if (c == '\r')
            result += "\\r";
        else
            result += c;
    }
    return result;
}

// Evaluates to main()'s result, or to the error flag followed by the exception. The call is in the same
// block as the script, since `main` may be a constant there. The script begins on the second line.
std::string call_main(std::string_view script, std::string_view escaped_name) {
    // Doubled braces are fmt's way to write one. The line break after the script matters: if the
    // script ends in a // comment, that swallows the semicolon but not the call. `err?.line` copes
    // with a thrown null, and the 1 taken off is the line of `try{`.
    return fmt::format(R"(try{{
        {};
        main(globalThis.__tolmo_config__,'{}')
      }} catch(err) {{
        `__error_flag__ ${{String(err)}}${{err?.line ? ` (line ${{err.line - 1}})` : ''}}`
      }})",
                       script, escaped_name);
}

// Kept behind a pointer and not moved itself: a short string holds its characters inside the
// object, so moving `message` would leave the views in `value` dangling.
struct Answer {
    Outcome outcome;
    engine::Texts value;
    std::vector<ScriptLogEntry> logs;
    std::string message;  // what `value` points into
};

// Runs the engine once. Its output is untrusted: a script may have compromised the process.
Result<std::unique_ptr<Answer>> ask_engine(std::vector<Mapping> const& config,
                                           std::vector<std::string> const& scripts, Wait const& wait) {
    // Written as split() reads it: the number of texts, then each text after its size. No pieces
    // gives a count of 0, which tells the engine to bind nothing.
    std::string request;
    auto append = [&](std::string const& text) { (request += engine::as_bytes(text.size())) += text; };
    request += engine::as_bytes(config.size());
    for (auto const& piece : config) append(write_json(piece));
    request += engine::as_bytes(scripts.size());
    for (auto const& script : scripts) append(script);

    auto end = TRY(run_program({.path = TRY(sibling_program("brask-tolmo-script")),
                                .knows_our_environment = false,
                                .folder = "/",
                                .input = std::move(request)},
                               wait));
    // A missing code also differs from 0, so a process ended by force lands here too. The engine
    // itself returns 2 for a malformed request and 3 if it can't be confined.
    if (end.code != 0)
        return fail("the script engine {}",
                    end.code ? fmt::format("ended with code {}", *end.code) : "was terminated");

    auto answer = std::make_unique<Answer>();
    answer->message = std::move(end.out);
    // Split only once the message has reached its final place, since the groups point into it.
    auto groups = engine::split(answer->message);
    // Checked before anything is indexed: three groups, the first with a single text of one byte.
    // A byte that is no known Outcome passes, and read_config() then treats it as a result that is
    // no object.
    if (groups.size() != 3 || groups[0].size() != 1 || groups[0][0].size() != 1)
        return fail("the script engine gave no answer");
    answer->outcome = static_cast<Outcome>(groups[0][0][0]);
    answer->value = std::move(groups[1]);
    // Level and data alternate; a level without data at the end is dropped. The entries are
    // copies, so they may outlive the answer.
    for (std::size_t i = 0; i + 1 < groups[2].size(); i += 2)
        answer->logs.push_back({std::string(groups[2][i]), std::string(groups[2][i + 1])});
    return answer;
}

// Of the script that failed.
std::optional<std::size_t> failed_line(Answer const& answer) {
    return answer.value.size() > 1 ? parse_decimal<std::size_t>(answer.value[1]) : std::nullopt;
}

// For errors of the script itself, which are logged; a refused size or type of result comes back
// without a log entry.
Failure broken_script(std::string_view error, std::string const& profile_name) {
    log_error(LogCategory::Config, "Script execution error: {}. Script name: {}", error, profile_name);
    return Failure(std::string(error)).context("Script execution failed");
}

Result<Mapping> read_config(Answer const& answer, std::vector<Mapping> const& sent,
                            std::string const& profile_name) {
    auto broken = [&](std::string_view error) { return broken_script(error, profile_name); };
    auto text = answer.value.empty() ? "" : answer.value.front();
    if (answer.outcome == Outcome::failed) {
        auto const line = failed_line(answer);
        return broken(line && *line > 1 ? fmt::format("{} (line {})", text, *line - 1) : std::string(text));
    }
    if (answer.outcome == Outcome::late) return broken("the script takes too long");
    // Must come before the check for an object, as a caught exception arrives as plain text. A
    // main() that returns such a text itself counts as failed too.
    if (answer.outcome == Outcome::text && text.starts_with(error_flag))
        return broken(trimmed(text.substr(error_flag.size())));
    if (answer.outcome == Outcome::unbound) return fail("failed to bind config for script: {}", text);
    if (answer.outcome == Outcome::too_large) return fail(too_large);
    if (answer.outcome != Outcome::object) return fail("main function should return object");

    // `sent` must be the very pieces of the request in their order, since the answer may name them
    // by their place.
    auto config = join_pieces(answer.value, sent);
    if (!config) return broken(config.failure().message());
    // Measured after joining, because a short reference can stand for a large piece.
    if (estimate_json_size(*config) > most_json_size) return fail(too_large);
    return config;
}

}  // namespace

ScriptRunResult run_profile_script(std::string const& script, Value const& config,
                                   std::string const& profile_name, Wait const& wait) {
    if (estimate_json_size(config) > most_json_size)
        return {.result = fail("Configuration size exceeds maximum allowed size")};
    auto name = escaped(profile_name);
    if (name.size() > most_name_bytes) return {.result = fail("Name parameter too long")};

    // Ends with the caller's wait or after 30 seconds, whichever is first. `wait` itself stays
    // separate, so that the end of this function can tell the two apart.
    Wait soon(wait, most_time);
    auto pieces = cut_into_pieces(*config.mapping());
    auto answer = ask_engine(pieces, {std::string(console), call_main(script, name)}, soon);
    // If the script leaves a brace open, the engine finds the error in the code that call_main() puts after it. So the
    // script is checked by itself, which names the user's own line.
    if (answer && (*answer)->outcome == Outcome::failed)
        if (auto const alone = validate_profile_script(script, Wait(soon, 1s));
            !alone && alone.failure().find<BrokenLine>())
            return {.result = broken_script(alone.failure().message(), profile_name)};
    // The log entries go along even if the result is a failure.
    if (answer)
        return {.result = read_config(**answer, pieces, profile_name), .logs = std::move((*answer)->logs)};
    // The caller's own end is asked for first; a TimedOut after that can only stem from the 30
    // seconds.
    if (wait.ended()) return {.result = wait.failure()};
    if (answer.failure().find<TimedOut>()) return {.result = fail("script execution timed out after 30s")};
    return {.result = fail("script task panicked: {}", answer.failure().full())};
}

Result<ScriptCheck> validate_profile_script(std::string const& script, Wait const& wait) {
    // The user's script is a text of its own here, so the engine's lines need no correction. The
    // last script sees a `main` declared by const as well, and `typeof` doesn't throw if there is
    // none.
    auto answer =
        TRY(ask_engine({}, {std::string(silent_console), script, "typeof main === 'function'"}, wait)
                .context("syntax check task failed"));
    if (answer->outcome == Outcome::failed) {
        std::string const text(answer->value.empty() ? "" : answer->value[0]);
        auto const line = failed_line(*answer);
        // BrokenLine is what run_profile_script() looks for when it decides whether this error
        // replaces its own.
        return line ? fail("{} (line {})", text, *line).with(BrokenLine{*line}) : Failure(text);
    }
    if (answer->outcome == Outcome::late) return TimedOut{};
    return ScriptCheck{.lacks_main = answer->outcome != Outcome::yes};
}

}  // namespace tolmo
