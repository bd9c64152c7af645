// Other programs. This is the one way in which they are started.
//
//     auto version = TRY(run_program({.path = core, .arguments = {"-v"}}, Wait(wait, 5s)));
//     if (version.code == 0) show(version.out);
//
// A program that runs for long is followed by a thread or task of its own:
//
//     auto core = TRY(Child::start({.path = path, .arguments = {"-f", file}}));
//     tasks.run([core](Wait const& wait) {
//         auto end = core->follow([](Child::Stream, std::string_view line) { log_core(line); }, wait);
//         …                                    // it has ended, and all that it wrote was handed on
//     });
//     core->kill();                            // from anywhere
//
// A child inherits our environment and working folder, but no open files. It has a process group of
// its own, with which it is killed, and it dies with us, however we end, unless it `outlives_us`.
#pragma once

#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include <sys/types.h>

#include "base/descriptor.h"
#include "base/failure.h"
#include "base/wait.h"

namespace tolmo {

// The program of that name beside our own. A name that leads to another folder is refused.
Result<std::filesystem::path> sibling_program(std::string_view name);

// Starts our own program anew in this process, which keeps only its standard streams. Returns only if
// that fails.
Failure replace_own_process(std::vector<std::string> arguments);

// What the program, and each that it starts, may use; 0: no limit.
struct Limits {
    std::chrono::seconds processor_time{0};  // after which it is killed
    std::size_t memory = 0;                  // in bytes, of which it gets no more
    std::size_t file_size = 0;               // in bytes; more can't be written
};

struct Program {
    std::filesystem::path path;  // a name without "/" is searched for in PATH
    std::vector<std::string> arguments{};
    std::map<std::string, std::string> environment{};  // set besides ours
    bool knows_our_environment = true;                 // false: it gets only what is set for it
    std::filesystem::path folder{};                    // where it starts, if not in ours
    std::string input{};                               // what it finds on its standard input
    bool keeps_input_open = false;                     // which then ends with the Child
    bool drops_output = false;                         // both streams go to /dev/null
    Limits limits{};
    bool shares_our_streams = false;  // it reads our input and writes to our output
    // It isn't killed when our process ends. Its standard input is then a pipe, without `input`, that reaches
    // its end at that time.
    bool outlives_us = false;
};

// In a failure to start a program.
struct NotStarted {
    std::filesystem::path program;
};

struct ProgramResult {
    std::optional<int> code;    // none if a signal ended it
    std::string out, err;       // every line ends with LF, the last one too
    bool was_too_slow = false;  // killed at its limit of processor time
};

// How much run_program() takes unless it is told otherwise. A program that writes more than this is broken.
inline constexpr std::size_t most_output = 64 << 20;

// Runs a program to its end. Fails if it can't be started, if it writes more than `limit` bytes, or
// with the wait's failure; in the last two cases it has been killed with all that it had started.
// What it has left in the background when it ends by itself goes on.
Result<ProgramResult> run_program(Program program, Wait const& wait, std::size_t limit = most_output);

// Starts a program that outlives us, in a session of its own, with its output going to `output`. Its
// standard input is a pipe that reaches its end when our process has ended; `program.input` is not used.
Result<> start_outliving(Program program, Descriptor output);

class PausingProgram;

class Child {
public:
    enum class Stream { out, err };
    struct End {
        std::optional<int> code;
        std::optional<int> signal;
        std::chrono::microseconds processor_time{};
    };

    static Result<std::shared_ptr<Child>> start(Program program);
    // Kills it with all that it has started.
    ~Child();
    Child(Child const&) = delete;
    Child& operator=(Child const&) = delete;

    // Stays this child's own until the object goes away.
    pid_t pid() const { return pid_; }

    // Hands on each line, without its LF, as it comes; one beyond 256 KiB has lost its middle. Returns
    // once the program has ended, without waiting for others that still hold its output. If the wait
    // ends first, kills the program and fails. To be called once: unread output makes a program wait.
    Result<End> follow(std::function<void(Stream, std::string_view line)> const& on_line, Wait const& wait);

    // Kills it with all that it has started and doesn't wait for their end. A program that has
    // already ended counts as killed.
    Result<> kill() const;
    // It is no longer killed when this object goes away, which then only closes its streams.
    void leave_running();
    // Asks the program itself to end, with SIGTERM.
    Result<> terminate() const;

    // Whether it has ended before the wait did.
    bool wait_for_end(Wait const& wait) const;

private:
    friend Result<ProgramResult> run_program(Program, Wait const&, std::size_t);
    friend PausingProgram;
    // Returns whether it has ended; if not, it has printed the line `pause`.
    Result<bool> run(ProgramResult& so_far, std::string_view pause, std::size_t limit, Wait const& wait);
    using OnBytes = std::function<Result<>(Stream, std::string_view bytes)>;

    Child() = default;
    Result<End> read(OnBytes const& on_bytes, Wait const& wait);

    pid_t pid_ = 0;
    std::string path_;
    std::chrono::seconds most_processor_time_{};
    Descriptor process_, in_, out_, err_;
    bool group_goes_on_ = false;
};

// No child starts until this is released. One that starts has copies of all our sockets until it runs its program, so a
// port that we close meanwhile stays taken for a moment.
std::unique_lock<std::mutex> hold_up_child_starts();

// A program that has a step for which it needs our leave. Before that step it prints the line `pause`, and goes on at the
// end of its standard input, which begins with that line too.
//
//     auto program = TRY(PausingProgram::start({.path = installer}, "READY", wait));
//     …
//     auto const run = TRY(program.finish(wait));
class PausingProgram {
public:
    // Returns when the program pauses or has ended.
    static Result<PausingProgram> start(Program program, std::string_view pause, Wait const& wait);
    // Lets it go on to its end. To be called once.
    Result<ProgramResult> finish(Wait const& wait);

private:
    std::shared_ptr<Child> child_;
    ProgramResult run_;
    bool has_ended_ = false;
};

}  // namespace tolmo
