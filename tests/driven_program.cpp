/*
 * Runs the program as a child process and talks to it in lines of JSON through two pipes. A reader
 * thread appends each line of output to lines_, and the waiting methods take out the first line
 * that matches, so answers, events and acts may arrive in any order. mutex_ guards the received
 * lines and ended_, input_mutex_ the writing. Every way to end goes through reap(), which collects
 * the process and joins the threads.
 */
#include "tests/driven_program.h"

#include <algorithm>
#include <csignal>
#include <ostream>

#include <fcntl.h>
#include <gtest/gtest.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include "data/json.h"

namespace tolmo {

namespace {

// Set for the sanitizers in environment() and recognised in reap(), so that a report fails the
// test even if nobody looks at the exit code.
constexpr int sanitizer_exit_code = 66;
// For each answer, event and end. A call may queue behind several that wait 30 s for a killed service.
constexpr auto time_limit = std::chrono::minutes(10);

[[noreturn]] void give_up(std::string const& why) { throw std::runtime_error(why); }

// Nothing of the user's desktop, and all folders below `home`. Cores find their plan there and keep their
// journal (see tests/running_core.h).
std::vector<std::string> environment(std::filesystem::path const& home) {
    auto runtime = home / "run";
    std::filesystem::create_directory(runtime);
    std::filesystem::permissions(runtime, std::filesystem::perms::owner_all);
    auto core = home / "core";
    std::filesystem::create_directory(core);
    std::vector<std::string> variables{fmt::format("HOME={}", home.string()),
                                       fmt::format("XDG_RUNTIME_DIR={}", runtime.string()),
                                       fmt::format("PATH={}", getenv("PATH")),
                                       "LANG=C.UTF-8",
                                       "LANGUAGE=en",
                                       "XDG_CURRENT_DESKTOP=GNOME",
                                       fmt::format("TOLMO_CORE_PLAN={}", (core / "plan.yaml").string()),
                                       fmt::format("TOLMO_CORE_JOURNAL={}", (core / "journal").string())};
    // The exit code comes last because a later option overrides an earlier one. Options from the
    // caller's environment stay in force; with none set, the result is for example
    // "ASAN_OPTIONS=:exitcode=66".
    for (auto const* name : {"ASAN_OPTIONS", "LSAN_OPTIONS", "TSAN_OPTIONS", "UBSAN_OPTIONS"})
        variables.push_back(fmt::format("{}={}:exitcode={}", name, getenv(name) ?: "", sanitizer_exit_code));
    return variables;
}

// Builds the null-terminated array that posix_spawn expects. The pointers lead into `texts`, which
// must outlive them and stay unchanged.
std::vector<char*> pointers(std::vector<std::string>& texts) {
    std::vector<char*> all;
    for (auto& text : texts) all.push_back(text.data());
    all.push_back(nullptr);
    return all;
}

}  // namespace

DrivenProgram::DrivenProgram(std::filesystem::path home, DriverOptions const& options)
    : home_(std::move(home)) {
    start(options);
}

// home_ is initialised from own_home_, so the class has to declare own_home_ first.
DrivenProgram::DrivenProgram() : own_home_(std::in_place), home_(own_home_->path()) { start({}); }

// pid_ is 0 once reap() has run, so a program that a test has already ended is left alone. If
// end() gives up waiting, pid_ is still set and kill() can finish the job; the exception must not
// leave the destructor.
DrivenProgram::~DrivenProgram() {
    try {
        if (pid_) end();
    } catch (std::exception const&) {
        kill();
    }
}

void DrivenProgram::start(DriverOptions const& options) {
    std::signal(SIGPIPE, SIG_IGN);  // a program that has ended is an exception
    int in[2], out[2];
    // Close-on-exec keeps the child from inheriting our ends. If it held the writing end of its
    // own input, closing ours would never show it an end of file. The copies made by dup2 below
    // stay open.
    if (pipe2(in, O_CLOEXEC) != 0 || pipe2(out, O_CLOEXEC) != 0) give_up("no pipes");
    input_ = in[1];
    output_ = out[0];

    posix_spawn_file_actions_t streams;
    posix_spawn_file_actions_init(&streams);
    posix_spawn_file_actions_adddup2(&streams, in[0], STDIN_FILENO);
    posix_spawn_file_actions_adddup2(&streams, out[1], STDOUT_FILENO);
    auto program = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "brask-tolmo-driver";
    auto arguments = options.command.empty() ? std::vector{program.string()} : options.command;
    // posix_spawn takes this as a path and doesn't search PATH.
    program = arguments.front();
    arguments.insert(arguments.end(), options.arguments.begin(), options.arguments.end());
    auto variables = environment(home_);
    for (auto const& [name, value] : options.environment) {
        // The name is matched together with "=", so replacing LANG leaves LANGUAGE alone.
        std::erase_if(variables, [&](auto const& usual) { return usual.starts_with(name + "="); });
        variables.push_back(name + "=" + value);
    }
    posix_spawnattr_t signals;
    posix_spawnattr_init(&signals);
    sigset_t hangup;  // ignored if the tests run under nohup
    sigemptyset(&hangup);
    sigaddset(&hangup, SIGHUP);
    posix_spawnattr_setsigdefault(&signals, &hangup);
    posix_spawnattr_setflags(&signals, POSIX_SPAWN_SETSIGDEF);
    int failed = posix_spawn(&pid_, program.c_str(), &streams, &signals, pointers(arguments).data(),
                             pointers(variables).data());
    posix_spawnattr_destroy(&signals);
    posix_spawn_file_actions_destroy(&streams);
    // The child has its own copies. With out[1] still open here, the reader would never see the
    // end of the output.
    close(in[0]);
    close(out[1]);
    if (failed) give_up(fmt::format("{} doesn't start", program.string()));
    reader_ = std::thread([this] { read(); });
}

void DrivenProgram::read() {
    // The stream now owns output_, and fclose() closes it.
    auto* lines = fdopen(output_, "r");
    char* line = nullptr;
    std::size_t room = 0;
    for (ssize_t size; (size = getline(&line, &room, lines)) > 0;) {
        auto value = read_json(std::string_view(line, size));
        std::lock_guard guard(mutex_);
        // A line that isn't JSON is kept as text, with its newline, so that a test can still find
        // it.
        lines_.push_back(value ? value.take() : Value(std::string_view(line, size)));
        received_.notify_all();
    }
    free(line);
    fclose(lines);
    std::lock_guard guard(mutex_);
    // Set after the last line has been stored, so whoever sees ended_ has all lines to search.
    ended_ = true;
    received_.notify_all();
}

// Returns and removes the earliest line that matches, including one that came before the call.
// Lines are searched before ended_ is considered, so the last words of a program that has ended
// can still be taken. `what` serves the error messages alone.
Value DrivenProgram::take(std::string_view what, std::function<bool(Value const&)> const& is_wanted) {
    std::unique_lock lock(mutex_);
    auto found = lines_.end();
    auto find = [&] { return (found = std::ranges::find_if(lines_, is_wanted)) != lines_.end(); };
    if (!wait_until(received_, lock, Wait(time_limit), [&] { return find() || ended_; }))
        give_up(fmt::format("the program takes too long: {}", what));
    if (found == lines_.end()) give_up(fmt::format("the program has ended: {}", what));
    auto line = std::move(*found);
    lines_.erase(found);
    return line;
}

void DrivenProgram::write_line(std::string const& line) {
    auto text = line + '\n';
    // Held for the whole line, since write() may accept just a part of it and another thread's
    // line could get in between.
    std::lock_guard guard(input_mutex_);
    for (std::string_view rest = text; !rest.empty();) {
        auto count = write(input_, rest.data(), rest.size());
        if (count < 0) give_up(fmt::format("the program doesn't read: {}", line));
        rest.remove_prefix(count);
    }
}

// Sends no id, so there is nothing to pass to wait_for_answer().
void DrivenProgram::send(std::string_view command, Mapping arguments) {
    write_line(write_json(Mapping{{"cmd", command}, {"args", std::move(arguments)}}));
}

std::vector<Value> DrivenProgram::other_lines() {
    std::lock_guard guard(mutex_);
    return {lines_.begin(), lines_.end()};
}

// Answers and acts stay; events and channel messages that have already arrived are dropped, so
// that a later wait sees new ones.
void DrivenProgram::discard_events() {
    std::lock_guard guard(mutex_);
    std::erase_if(lines_,
                  [](Value const& line) { return !line["event"].is_null() || !line["channel"].is_null(); });
}

// Sends without waiting, which lets several requests overlap. The text is kept in begun_ to name
// the request if its answer never comes.
std::uint64_t DrivenProgram::begin(Mapping request) {
    auto id = ++last_id_;
    request.set("id", id);
    auto line = write_json(request);
    write_line(line);
    std::lock_guard guard(mutex_);
    begun_[id] = std::move(line);
    return id;
}

Value DrivenProgram::wait_for_answer(std::uint64_t id) {
    std::unique_lock lock(mutex_);
    // Takes the entry out, so each id from begin() can be waited for once. The lock is released
    // because take() locks mutex_ itself.
    auto const request = begun_.extract(id);
    lock.unlock();
    return take(request.mapped(), [&](Value const& answer) { return answer["id"] == Value(id); });
}

Value DrivenProgram::call(std::string_view command, Mapping arguments) {
    auto answer = ask({{"cmd", command}, {"args", std::move(arguments)}});
    // Looks for the member rather than its value: {"ok": null} is a success too.
    if (!answer.mapping()->contains("ok"))
        give_up(fmt::format("{} fails: {}", command, write_json(answer["err"])));
    return answer["ok"];
}

Value DrivenProgram::call_in_vain(std::string_view command, Mapping arguments) {
    auto answer = ask({{"cmd", command}, {"args", std::move(arguments)}});
    if (!answer.mapping()->contains("err"))
        give_up(fmt::format("{} succeeds: {}", command, write_json(answer["ok"])));
    return answer["err"];
}

Value DrivenProgram::shell(std::string_view request, Mapping members) {
    members.set("shell", request);
    auto answer = ask(std::move(members));
    if (!answer.mapping()->contains("ok"))
        give_up(fmt::format("{} fails: {}", request, write_json(answer["err"])));
    return answer["ok"];
}

Value DrivenProgram::wait_for_event(std::string_view name) {
    return take(name, [&](Value const& line) { return line["event"] == Value(name); })["payload"];
}

Value DrivenProgram::wait_for_message(std::uint64_t channel) {
    return take(fmt::format("a message of channel {}", channel),
                [&](Value const& line) { return line["channel"] == Value(channel); })["message"];
}

Value DrivenProgram::wait_for_act(std::string_view kind) {
    return take(kind, [&](Value const& line) { return line["shell"] == Value(kind); });
}

// The end of its input is what tells the program to finish. The -1 keeps reap() from closing the
// descriptor a second time.
int DrivenProgram::end() {
    close(std::exchange(input_, -1));
    return wait_for_end();
}

// For a program that ends by itself: its input stays open until reap(). The wait is for the end of
// its output, and the exit status is collected after that.
int DrivenProgram::wait_for_end() {
    {
        std::unique_lock lock(mutex_);
        if (!wait_until(received_, lock, Wait(time_limit), [&] { return ended_; }))
            give_up("the program doesn't end");
    }
    return reap();
}

void DrivenProgram::kill() {
    ::kill(pid_, SIGKILL);
    reap();
}

// Returns at once, so the kill can strike in the middle of later calls. reap() waits for this
// thread, even if the program ends sooner.
void DrivenProgram::kill_after(std::chrono::nanoseconds time) {
    killer_ = std::thread([pid = pid_, time] {
        std::this_thread::sleep_for(time);
        ::kill(pid, SIGKILL);
    });
}

int DrivenProgram::reap() {
    // Has to come before waitpid(): until then the process id stays reserved, so the late signal
    // can't hit another process.
    if (killer_.joinable()) killer_.join();
    int status = 0;
    waitpid(std::exchange(pid_, 0), &status, 0);
    if (std::lock_guard guard(input_mutex_); input_ >= 0) close(std::exchange(input_, -1));
    reader_.join();
    if (WIFEXITED(status) && WEXITSTATUS(status) == sanitizer_exit_code)
        ADD_FAILURE() << "a sanitizer has reported a fault in the program: see its standard error";
    // As in a shell, death by a signal gives 128 plus its number: 137 for SIGKILL, which is 9.
    return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
}

// GoogleTest finds this by its name and prints values in failed expectations as JSON.
void PrintTo(Value const& value, std::ostream* out) { *out << write_json(value); }

}  // namespace tolmo
