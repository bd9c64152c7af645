// A small program of our own in the place of the proxy core. README.md tells what it does and how tests
// make it misbehave.
#include <csignal>
#include <string>
#include <vector>

#include <unistd.h>

#include "data/json.h"
#include "standins/core/config.h"
#include "standins/core/interface.h"
#include "standins/core/plan.h"

namespace tolmo::standin {
namespace {

using namespace std::chrono_literals;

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
        else if (given[i] == "-ext-ctl-pipe")
            arguments.socket = given[++i];
        else
            return std::nullopt;
    }
    if (!arguments.version && (arguments.folder.empty() || arguments.file.empty())) return std::nullopt;
    return arguments;
}

int check(Arguments const& arguments, Value const& plan) {
    if (auto delay = time_in(plan, "after")) sleep_for(*delay, Wait());
    fmt::print(stderr, "{}", text_in(plan, "err"));
    if (auto code = plan["exit"].integer<int>()) {
        fmt::print("{}", text_in(plan, "out"));
        return *code;
    }
    auto config = read_config(arguments.file, arguments.folder);
    if (!config) fmt::print("{}\n", config.failure().full());
    fmt::print("configuration file {} test {}\n", arguments.file, config ? "is successful" : "failed");
    return config ? 0 : 1;
}

// Holds our output open after our end.
void leave_grandchild(std::chrono::milliseconds time) {
    if (fork() != 0) return;
    sleep_for(time, Wait());
    _exit(0);
}

// Whether one came in time.
bool wait_for_signal(sigset_t const& signals, std::optional<std::chrono::milliseconds> limit) {
    timespec time{};
    if (limit) time = {limit->count() / 1000, limit->count() % 1000 * 1'000'000};
    int signal = 0;
    do  // once more when a test has stopped us and let us go on
        signal = limit ? sigtimedwait(&signals, nullptr, &time) : sigwaitinfo(&signals, nullptr);
    while (signal < 0 && errno == EINTR);
    return signal > 0;
}

// What the plan has in store for the running core; returns at SIGTERM or at the planned end.
int wait_for_end(Core& core, sigset_t const& signals, Value const& plan) {
    auto crash = time_in(plan, "crash-after"), exit = time_in(plan, "exit-after");
    auto const& ended = core.stopping();
    ThreadPool threads("plan");
    if (plan["print"].boolean(false))
        threads.run([&] {
            while (!ended.ended()) core.output().log(Level::info, "and so on and so on and so on");
        });

    auto asked = wait_for_signal(signals, crash ? crash : exit);
    if (!asked && crash) kill(getpid(), SIGKILL);
    ended.stop();
    return asked ? 0 : plan["exit-code"].integer<int>().value_or(0);
}

int run(Arguments const& arguments, Value const& plan) {
    if (auto time = time_in(plan, "grandchild")) leave_grandchild(*time);
    sigset_t signals;
    sigemptyset(&signals);
    for (auto signal : {SIGTERM, SIGINT}) sigaddset(&signals, signal);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);  // for all threads: only wait_for_end() takes them

    Wait stopping;
    if (auto delay = time_in(plan, "start-after"); delay && wait_for_signal(signals, delay)) return 0;
    Core core(arguments.folder, plan, stopping);
    if (auto loaded = core.load(arguments.file); !loaded) {
        core.output().log(Level::error, fmt::format("Parse config error: {}", loaded.failure().full()));
        return 1;
    }
    std::optional<http::Server> server;
    if (!arguments.socket.empty()) {
        auto listener = http::Listener::local(arguments.socket);
        if (!listener) {
            core.output().log(Level::error, listener.failure().full());
            return 1;
        }
        server.emplace(listener.take(), [&](http::Incoming const& request, Wait const& wait) {
            return answer(core, request, wait);
        });
        core.output().log(Level::info, fmt::format("RESTful API pipe listening at: {}", arguments.socket));
    }
    return wait_for_end(core, signals, plan);
}

int act(std::vector<std::string> const& given) {
    auto arguments = read_arguments(given);
    if (!arguments) {
        fmt::print(stderr, "usage: -v | [-t] -d FOLDER -f FILE [-ext-ctl-pipe SOCKET]\n");
        return 2;
    }
    auto plan = read_plan();
    if (arguments->version) {
        fmt::print("Stand-in Core {} for tests\n", version());
        return 0;
    }
    return arguments->check ? check(*arguments, plan["check"]) : run(*arguments, plan);
}

int start(std::vector<std::string> const& given) {
    List list;
    for (auto const& argument : given) list.append(argument);
    Mapping details{{"arguments", list}};
    if (auto const* access = getenv("LISTEN_NAMEDPIPE_SDDL")) details.set("access", access);
    note("start", details);
    auto code = act(given);
    note("end", {{"code", code}});
    return code;
}

}  // namespace
}  // namespace tolmo::standin

int main(int count, char** arguments) { return tolmo::standin::start({arguments + 1, arguments + count}); }
