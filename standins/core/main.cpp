// A small program of our own in the place of the proxy core. README.md tells what it does and how tests
// make it misbehave.
#include <csignal>
#include <string>
#include <vector>

#include <unistd.h>

#include "base/files.h"
#include "data/json.h"
#include "platform/address.h"
#include "standins/core/config.h"
#include "standins/core/config_check.h"
#include "standins/core/interface.h"
#include "standins/core/plan.h"

namespace tolmo::standin {
namespace {

using namespace std::chrono_literals;

constexpr int panic_code = 2;
constexpr int start_anew = -1;  // in place of an exit code

struct Arguments {
    bool version = false, check = false;
    std::string folder, file, socket;
};

std::optional<Arguments> read_arguments(std::vector<std::string> const& given) {
    Arguments arguments;
    for (std::size_t i = 0; i < given.size(); ++i) {
        if (given[i] == "-v")
            arguments.version = true;
        else if (given[i] == "-t")
            arguments.check = true;
        else if (i + 1 == given.size())
            return std::nullopt;
        else if (given[i] == "-d")
            arguments.folder = given[++i];
        else if (given[i] == "-f")
            arguments.file = given[++i];
        else if (given[i] == "-ext-ctl-unix")
            arguments.socket = given[++i];
        else if (given[i] == "-ext-ctl-pipe")  // counts only on Windows
            ++i;
        else
            return std::nullopt;
    }
    if (!arguments.version && (arguments.folder.empty() || arguments.file.empty())) return std::nullopt;
    return arguments;
}

// Reads the configuration, and says on standard output how that went. A refusal has the given level.
Result<Value> parse(Arguments const& arguments, std::string_view level, std::string_view prefix) {
    fmt::print("{}\n", log_line("info", "Start initial configuration in progress"));
    auto config = read_config(arguments.file, arguments.folder);
    if (auto const* panic = config ? nullptr : config.failure().find<Panic>())
        fmt::print(stderr, "{}\n", panic->message());
    else if (!config)
        fmt::print("{}\n", log_line(level, fmt::format("{}{}", prefix, config.failure().full())));
    std::fflush(stdout);
    return config;
}

int check(Arguments const& arguments, Value const& plan) {
    if (auto delay = time_in(plan, "after")) sleep_for(*delay, Wait());
    while (read_plan()["check"]["hold"].boolean(false)) sleep_for(std::chrono::milliseconds(10), Wait());
    fmt::print(stderr, "{}", text_in(plan, "err"));
    if (auto code = plan["exit"].integer<int>()) {
        fmt::print("{}", text_in(plan, "out"));
        return *code;
    }
    auto config = parse(arguments, "error", "");
    if (!config && config.failure().find<Panic>()) return panic_code;
    fmt::print("configuration file {} test {}\n", arguments.file, config ? "is successful" : "failed");
    return config ? 0 : 1;
}

// Holds our output open after our end.
void leave_grandchild(std::chrono::milliseconds time) {
    if (fork() != 0) return;
    sleep_for(time, Wait());
    _exit(0);
}

// The signal, or 0 if none came in time.
int wait_for_signal(sigset_t const& signals, std::optional<std::chrono::milliseconds> limit) {
    timespec time{};
    if (limit) time = {limit->count() / 1000, limit->count() % 1000 * 1'000'000};
    int signal = 0;
    do  // once more when a test has stopped us and let us go on
        signal = limit ? sigtimedwait(&signals, nullptr, &time) : sigwaitinfo(&signals, nullptr);
    while (signal < 0 && errno == EINTR);
    return std::max(signal, 0);
}

// What the plan has in store for the running core; returns at SIGTERM or at the planned end.
int wait_for_end(Core& core, sigset_t const& signals, Value const& plan, ThreadPool& threads) {
    auto crash = time_in(plan, "crash-after"), exit = time_in(plan, "exit-after");
    if (auto const line = text_in(plan, "says"); !line.empty()) core.output().log(Level::error, line);
    if (plan["print"].boolean(false))
        threads.run([&core] {
            while (!core.stopping().ended()) core.output().log(Level::info, "and so on and so on and so on");
        });

    int signal = 0;
    while ((signal = wait_for_signal(signals, crash ? crash : exit)) == SIGHUP)
        threads.run([&core] {
            if (auto loaded = core.reload({}, true); !loaded)
                core.output().log(Level::error, "Parse config error: " + loaded.failure().full());
        });
    if (!signal && crash) kill(getpid(), SIGKILL);
    core.stopping().stop();
    if (signal == restart_signal) return start_anew;
    return signal ? 0 : plan["exit-code"].integer<int>().value_or(0);
}

// Like the real core: it deletes whatever lies there, lets everyone in, and leaves the file behind. A failure
// is only a log line.
std::optional<http::Listener> open_socket(Core& core, std::filesystem::path const& socket) {
    std::error_code ignored;
    std::filesystem::create_directories(socket.parent_path(), ignored);
    unlink(socket.c_str());
    auto listener = http::Listener::local(socket, 0666);
    if (!listener) {
        core.output().log(Level::error,
                          "External controller unix listen error: " + listener.failure().full());
        return std::nullopt;
    }
    listener->leave_file();
    core.output().log(Level::info, "RESTful API unix listening at: " + socket.string());
    return listener.take();
}

// The same interface for other programs, which must know the secret.
std::optional<http::Server> open_controller(Core& core, Value const& config) {
    std::string const address = text_in(config, "external-controller");
    if (address.empty()) return std::nullopt;
    auto const place = SocketAddress::parse(address);
    auto listener =
        place ? http::Listener::tcp(place->ip.text(), place->port) : fail("{}: no address", address);
    if (!listener) {
        core.output().log(Level::error, "External controller listen error: " + listener.failure().full());
        return std::nullopt;
    }
    auto reply = [&core, expected = "Bearer " + text_in(config, "secret")](http::Incoming const& request,
                                                                           Wait const& wait) -> http::Answer {
        auto const* given = http::find(request.headers, "Authorization");
        if (given && *given == expected) return answer(core, request, wait);
        return {.status = 401, .body = R"({"message":"Unauthorized"})"};
    };
    return std::optional<http::Server>(std::in_place, listener.take(), std::move(reply));
}

int run(Arguments const& arguments, Value const& plan) {
    if (auto time = time_in(plan, "grandchild")) leave_grandchild(*time);
    sigset_t signals;
    sigemptyset(&signals);
    for (auto signal : {SIGTERM, SIGINT, SIGHUP, restart_signal}) sigaddset(&signals, signal);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);  // for all threads: only wait_for_end() takes them

    Wait stopping;
    if (auto delay = time_in(plan, "start-after"); delay && wait_for_signal(signals, delay)) return 0;
    auto const config = parse(arguments, "fatal", "Parse config error: ");
    if (!config) return config.failure().find<Panic>() ? panic_code : 1;
    if (auto const cache = read_bytes(std::filesystem::path(arguments.folder) / "cache.db");
        cache && !read_json(*cache)) {
        fmt::print(stderr, "panic: invalid freelist page\n");
        return panic_code;
    }
    Core core(arguments.folder, arguments.file, plan, stopping);
    std::filesystem::path socket = arguments.socket;
    if (auto key = text_in(*config, "external-controller-unix"); socket.empty() && !key.empty())
        socket = std::filesystem::path(arguments.folder) / key;
    auto listener = socket.empty() ? std::nullopt : open_socket(core, socket);

    // The real core answers before its ports are open. A gap of a millisecond would only make tests fail now
    // and then, so requests wait in the socket's queue unless the plan asks for a gap of a known length.
    ThreadPool threads("plan");
    if (auto gap = time_in(plan, "apply-after"))
        threads.run([&, gap] {
            if (sleep_for(*gap, stopping)) core.start(*config);
        });
    else
        core.start(*config);
    auto const controller = open_controller(core, *config);
    std::optional<http::Server> server;
    if (listener)
        server.emplace(std::move(*listener), [&](http::Incoming const& request, Wait const& wait) {
            return answer(core, request, wait);
        });
    return wait_for_end(core, signals, plan, threads);
}

int act(std::vector<std::string> const& given) {
    auto arguments = read_arguments(given);
    if (!arguments) {
        fmt::print(stderr, "usage: -v | [-t] -d FOLDER -f FILE [-ext-ctl-unix SOCKET]\n");
        return 2;
    }
    auto plan = read_plan();
    if (arguments->version) {
        fmt::print("Stand-in Core {} linux amd64 for tests\n", version());
        return 0;
    }
    return arguments->check ? check(*arguments, plan["check"]) : run(*arguments, plan);
}

int start(std::vector<std::string> const& given) {
    List list;
    for (auto const& argument : given) list.append(argument);
    Mapping details{{"arguments", list}};
    note("start", details);
    auto code = act(given);
    note("end", {{"code", code == start_anew ? 0 : code}});
    return code;
}

}  // namespace
}  // namespace tolmo::standin

int main(int count, char** arguments) {
    auto const code = tolmo::standin::start({arguments + 1, arguments + count});
    if (code != tolmo::standin::start_anew) return code;
    execv(std::filesystem::read_symlink("/proc/self/exe").c_str(), arguments);  // by name, which `ps` shows
    return 1;
}
