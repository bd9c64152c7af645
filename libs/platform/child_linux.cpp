#include "platform/child.h"

#include <cstring>
#include <deque>
#include <future>

#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/file_writing.h"
#include "base/folder.h"
#include "base/system_error.h"
#include "base/threads.h"
#include "platform/folders.h"

namespace tolmo {

using namespace std::chrono_literals;

namespace {

constexpr std::size_t piece = 64 << 10;

// All that a child needs between clone and exec, prepared in advance: there it may only do
// plain system calls.
struct Launch {
    char const* path;
    char* const* arguments;
    char* const* environment;
    char const* folder;  // or null
    int streams[3];      // all above 2
    int failed;          // receives an errno if its program can't be started
    pid_t parent;
    Limits limits;
    bool outlives_parent = false;
};

void limit(__rlimit_resource resource, rlim_t most) {
    rlimit const both{most, most};
    if (most) setrlimit(resource, &both);
}

[[noreturn]] void become(Launch const& launch) {
    struct sigaction usual = {};
    usual.sa_handler = SIG_DFL;
    for (int signal = 1; signal < NSIG; ++signal) sigaction(signal, &usual, nullptr);
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);

    // Not just a group: in the background of our terminal, a child that asks for a password there (pkexec
    // without a desktop agent) would be stopped for ever. Without a terminal it fails at once.
    setsid();
    if (!launch.outlives_parent) {
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        if (getppid() != launch.parent) _exit(127);  // it was gone before we asked for its signal
    }

    limit(RLIMIT_CPU, launch.limits.processor_time.count());
    limit(RLIMIT_DATA, launch.limits.memory);
    limit(RLIMIT_FSIZE, launch.limits.file_size);
    for (int stream = 0; stream < 3; ++stream) dup2(launch.streams[stream], stream);
    close_range(3, ~0U, CLOSE_RANGE_CLOEXEC);  // also what some library has opened carelessly
    if (!launch.folder || chdir(launch.folder) == 0)
        execvpe(launch.path, launch.arguments, launch.environment);
    auto error = errno;
    // A program isn't there that was looked for in PATH, where the user may not enter each folder.
    if (error == EACCES && !std::strchr(launch.path, '/')) error = ENOENT;
    [[maybe_unused]] auto written = write(launch.failed, &error, sizeof error);
    _exit(127);
}

// A child is killed when the thread that started it ends, so all are started by this one, which
// lives as long as the process.
class Starter {
public:
    static Starter& get() {
        static auto* starter = new Starter;
        return *starter;
    }

    pid_t start(Launch const& launch) {
        std::packaged_task<pid_t()> task([&] {
            auto pid = vfork();
            if (pid == 0) become(launch);
            return pid < 0 ? -errno : pid;
        });
        {
            std::lock_guard guard(mutex_);
            waiting_.push_back(&task);
        }
        wanted_.notify_one();
        return task.get_future().get();
    }

private:
    Starter() {
        std::thread([this] { run(); }).detach();
    }

    void run() {
        set_thread_name("children");
        // No handler of ours may run in a child that still shares our memory.
        sigset_t all;
        sigfillset(&all);
        pthread_sigmask(SIG_SETMASK, &all, nullptr);
        for (;;) {
            std::unique_lock lock(mutex_);
            wanted_.wait(lock, [&] { return !waiting_.empty(); });
            auto* task = waiting_.front();
            waiting_.pop_front();
            lock.unlock();
            (*task)();
        }
    }

    std::mutex mutex_;
    std::condition_variable wanted_;
    std::deque<std::packaged_task<pid_t()>*> waiting_;
};

// The same open file under a number that no standard stream has.
Result<Descriptor> above_streams(Descriptor file) {
    if (file.get() > 2) return file;
    Descriptor higher(fcntl(file.get(), F_DUPFD_CLOEXEC, 3));
    if (!higher) return SystemError();
    return higher;
}

struct Pipe {
    Descriptor read, write;
};

Result<Pipe> make_pipe() {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC) != 0) return SystemError();
    Descriptor read(ends[0]), write(ends[1]);
    return Pipe{TRY(above_streams(std::move(read))), TRY(above_streams(std::move(write)))};
}

Result<Descriptor> duplicate(int stream) {
    Descriptor same(fcntl(stream, F_DUPFD_CLOEXEC, 3));
    if (!same) return SystemError();
    return same;
}

// Without a pipe, a process that the child leaves behind can go on writing after we have stopped reading.
Result<Pipe> make_output(Program const& program, int stream) {
    if (program.shares_our_streams) return Pipe{Descriptor(), TRY(duplicate(stream))};
    if (!program.drops_output) return make_pipe();
    Descriptor nowhere(open("/dev/null", O_WRONLY | O_CLOEXEC));
    if (!nowhere) return SystemError();
    return Pipe{Descriptor(), TRY(above_streams(std::move(nowhere)))};
}

// Standard input comes from memory: no thread has to feed it, and a child that doesn't read is no trouble.
Result<Pipe> make_input(Program const& program) {
    if (program.shares_our_streams) return Pipe{TRY(duplicate(STDIN_FILENO)), Descriptor()};
    if (program.outlives_us || program.keeps_input_open) {
        auto pipe = TRY(make_pipe());
        TRY(write_all(pipe.write.get(), program.input));
        return pipe;
    }
    auto const& text = program.input;
    Descriptor input(text.empty() ? open("/dev/null", O_RDONLY | O_CLOEXEC)
                                  : memfd_create("input", MFD_CLOEXEC));
    if (!input) return SystemError();
    TRY(write_all(input.get(), text));
    lseek(input.get(), 0, SEEK_SET);
    return Pipe{TRY(above_streams(std::move(input))), Descriptor()};
}

std::vector<char*> pointers(std::vector<std::string>& texts) {
    std::vector<char*> pointers;
    for (auto& text : texts) pointers.push_back(text.data());
    pointers.push_back(nullptr);
    return pointers;
}

std::vector<std::string> merged_environment(Program const& program) {
    std::vector<std::string> merged;
    for (auto** entry = environ; *entry && program.knows_our_environment; ++entry) {
        std::string text = *entry;
        if (!program.environment.contains(text.substr(0, text.find('=')))) merged.push_back(std::move(text));
    }
    for (auto const& [name, value] : program.environment) merged.push_back(name + "=" + value);
    return merged;
}

// Locked while a new process still has copies of all our open files and sockets.
std::mutex child_starts;

// Returns once the new process runs the program.
Result<pid_t> spawn(Program const& program, std::array<int, 3> streams) {
    auto arguments = program.arguments;
    arguments.insert(arguments.begin(), program.path.string());
    auto environment = merged_environment(program);
    auto failed = TRY(make_pipe());

    std::lock_guard guard(child_starts);
    auto pid = Starter::get().start({
        .path = program.path.c_str(),
        .arguments = pointers(arguments).data(),
        .environment = pointers(environment).data(),
        .folder = program.folder.empty() ? nullptr : program.folder.c_str(),
        .streams = {streams[0], streams[1], streams[2]},
        .failed = failed.write.get(),
        .parent = getpid(),
        .limits = program.limits,
        .outlives_parent = program.outlives_us,
    });
    if (pid < 0) return SystemError(-pid);

    // The last writing end closes when the child's own program begins.
    failed.write.close();
    int error = 0;
    if (::read(failed.read.get(), &error, sizeof error) != sizeof error) return pid;
    waitpid(pid, nullptr, 0);
    return SystemError(error);
}

// Returns whether there was such a whole line.
bool remove_line(std::string& text, std::string_view line) {
    auto const whole = fmt::format("{}\n", line);
    auto const at = text.starts_with(whole) ? 0 : text.find("\n" + whole);
    if (at == text.npos) return false;
    text.erase(at, whole.size());
    return true;
}

// Cuts output into lines. An endless one takes no more memory than a few pieces.
class Lines {
public:
    using Take = std::function<void(std::string_view)>;

    void add(std::string_view bytes, Take const& take) {
        for (auto end = bytes.find('\n'); end != bytes.npos; end = bytes.find('\n')) {
            begun_.append(bytes.substr(0, end));
            take(begun_);
            begun_.clear();
            bytes.remove_prefix(end + 1);
        }
        begun_.append(bytes);
        if (begun_.size() >= 4 * piece) begun_.erase(piece, begun_.size() - 2 * piece);
    }
    void finish(Take const& take) {
        if (!begun_.empty()) take(begun_);
        begun_.clear();
    }

private:
    std::string begun_;
};

}  // namespace

Result<std::filesystem::path> sibling_program(std::string_view name) {
    if (!is_bare_file_name(name)) return fail("\"{}\" is not the name of a program", name);
    return TRY(own_program()).parent_path() / name;
}

Failure replace_own_process(std::vector<std::string> arguments) {
    auto program = TRY(own_program());
    arguments.insert(arguments.begin(), program.string());
    close_range(3, ~0U, CLOSE_RANGE_CLOEXEC);
    execv(program.c_str(), pointers(arguments).data());
    return SystemError().context("failed to start \"{}\"", program.string());
}

Result<std::shared_ptr<Child>> Child::start(Program program) {
    auto start = [&]() -> Result<std::shared_ptr<Child>> {
        auto input = TRY(make_input(program));
        auto out = TRY(make_output(program, STDOUT_FILENO));
        auto err = TRY(make_output(program, STDERR_FILENO));
        auto pid = TRY(spawn(program, {input.read.get(), out.write.get(), err.write.get()}));

        std::shared_ptr<Child> child(new Child);
        child->pid_ = pid;
        child->path_ = program.path.string();
        child->most_processor_time_ = program.limits.processor_time;
        child->process_ = Descriptor(static_cast<int>(syscall(SYS_pidfd_open, pid, 0)));
        child->in_ = std::move(input.write);
        child->out_ = std::move(out.read);
        child->err_ = std::move(err.read);
        if (!child->process_) return fail("can't watch process {}", pid);
        return child;
    };
    auto child = start();
    if (child) return child;
    return child.failure()
        .context(fmt::format("failed to start \"{}\"", program.path.string()))
        .with(NotStarted{program.path});
}

Result<> start_outliving(Program program, Descriptor output) {
    auto start = [&]() -> Result<> {
        auto input = TRY(make_pipe());
        output = TRY(above_streams(std::move(output)));
        program.outlives_us = true;
        TRY(spawn(program, {input.read.get(), output.get(), output.get()}));
        input.write.release();  // stays open until our process ends
        return {};
    };
    return start().context("failed to start \"{}\"", program.path.string());
}

Child::~Child() {
    constexpr int limit = 5000;  // ms; a killed process may still have to finish a system call
    if (!group_goes_on_) {
        auto killed = kill();
        pollfd ended{process_.get(), POLLIN, 0};
        if (killed.ok()) poll(&ended, 1, limit);
    }
    waitpid(pid_, nullptr, WNOHANG);
}

Result<> Child::kill() const {
    // The process id can't be reused: only the destructor reaps the child.
    if (::kill(-pid_, SIGKILL) != 0 && errno != ESRCH) return SystemError();
    return {};
}

void Child::leave_running() { group_goes_on_ = true; }

Result<> Child::terminate() const {
    if (::kill(pid_, SIGTERM) != 0) return SystemError();
    return {};
}

bool Child::wait_for_end(Wait const& wait) const { return wait_ready(process_.get(), POLLIN, wait); }

Result<Child::End> Child::read(OnBytes const& on_bytes, Wait const& wait) {
    std::vector<char> buffer(piece);
    // How much there was; nothing once the stream has ended.
    auto read_some = [&](Stream stream, std::size_t most) -> Result<std::size_t> {
        auto& file = stream == Stream::out ? out_ : err_;
        auto count = TEMP_FAILURE_RETRY(::read(file.get(), buffer.data(), std::min(most, buffer.size())));
        if (count <= 0) {
            file.close();
            return std::size_t{0};
        }
        TRY(on_bytes(stream, {buffer.data(), static_cast<std::size_t>(count)}));
        return static_cast<std::size_t>(count);
    };

    WaitDescriptor wait_ended(wait);
    for (;;) {
        std::array<pollfd, 4> polled{{{process_.get(), POLLIN, 0},
                                      {wait_ended.get(), POLLIN, 0},
                                      {out_.get(), POLLIN, 0},
                                      {err_.get(), POLLIN, 0}}};
        if (poll(polled.data(), polled.size(), -1) < 0) {
            if (errno == EINTR) continue;
            return SystemError();
        }
        if (polled[0].revents) break;
        if (polled[1].revents) {
            if (auto killed = kill(); !killed) return wait.failure().context(killed.failure().message());
            return wait.failure();
        }
        if (polled[2].revents) TRY(read_some(Stream::out, piece));
        if (polled[3].revents) TRY(read_some(Stream::err, piece));
    }

    // What it has written is in the pipes. More may come from processes that it has left behind.
    for (auto stream : {Stream::out, Stream::err}) {
        int left = 0;
        ioctl((stream == Stream::out ? out_ : err_).get(), FIONREAD, &left);
        while (left > 0) {
            auto count = TRY(read_some(stream, left));
            if (count == 0) break;
            left -= static_cast<int>(count);
        }
    }

    siginfo_t info{};
    rusage used{};  // which the library's waitid() doesn't tell
    if (syscall(SYS_waitid, P_PID, pid_, &info, WEXITED | WNOWAIT, &used) != 0) return SystemError();
    auto const time = [](timeval const& value) {
        return std::chrono::seconds(value.tv_sec) + std::chrono::microseconds(value.tv_usec);
    };
    End end{.processor_time = time(used.ru_utime) + time(used.ru_stime)};
    (info.si_code == CLD_EXITED ? end.code : end.signal) = info.si_status;
    return end;
}

Result<Child::End> Child::follow(std::function<void(Stream, std::string_view)> const& on_line,
                                 Wait const& wait) {
    Lines out, err;
    auto take_out = [&](std::string_view line) { on_line(Stream::out, line); };
    auto take_err = [&](std::string_view line) { on_line(Stream::err, line); };
    auto end = read(
        [&](Stream stream, std::string_view bytes) -> Result<> {
            stream == Stream::out ? out.add(bytes, take_out) : err.add(bytes, take_err);
            return {};
        },
        wait);
    out.finish(take_out);
    err.finish(take_err);
    return end;
}

Result<bool> Child::run(ProgramResult& so_far, std::string_view pause, std::size_t limit, Wait const& wait) {
    struct Paused {
        std::string message() const { return "it waits"; }
    };
    auto end = read(
        [&](Stream stream, std::string_view bytes) -> Result<> {
            if (so_far.out.size() + so_far.err.size() + bytes.size() > limit)
                return fail("\"{}\" wrote more than {} bytes", path_, limit);
            (stream == Stream::out ? so_far.out : so_far.err) += bytes;
            if (!pause.empty() && stream == Stream::out && remove_line(so_far.out, pause)) return Paused{};
            return {};
        },
        wait);
    if (!end && end.failure().find<Paused>()) return false;
    auto const how = TRY(std::move(end));
    so_far.code = how.code;
    // The kernel counts whole ticks for the limit, which on a busy machine come to more than the real time.
    so_far.was_too_slow = how.signal == SIGKILL && most_processor_time_ > 0s &&
                          how.processor_time >= most_processor_time_ * 3 / 4;
    for (auto* text : {&so_far.out, &so_far.err})
        if (!text->empty() && text->back() != '\n') *text += '\n';
    group_goes_on_ = true;
    return true;
}

Result<ProgramResult> run_program(Program program, Wait const& wait, std::size_t limit) {
    auto const child = TRY(Child::start(std::move(program)));
    ProgramResult result;
    TRY(child->run(result, "", limit, wait));
    return result;
}

std::unique_lock<std::mutex> hold_up_child_starts() { return std::unique_lock(child_starts); }

Result<PausingProgram> PausingProgram::start(Program program, std::string_view pause, Wait const& wait) {
    program.input = fmt::format("{}\n", pause);
    program.keeps_input_open = true;
    PausingProgram started;
    started.child_ = TRY(Child::start(std::move(program)));
    started.has_ended_ = TRY(started.child_->run(started.run_, pause, most_output, wait));
    return started;
}

Result<ProgramResult> PausingProgram::finish(Wait const& wait) {
    child_->in_.close();
    if (!has_ended_) TRY(child_->run(run_, "", most_output, wait));
    return std::move(run_);
}

}  // namespace tolmo
