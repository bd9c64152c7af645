#include "tests/running_core.h"

#include <csignal>
#include <fstream>

#include "data/json.h"
#include "http/connect.h"
#include "platform/core_command.h"

namespace tolmo {

using namespace std::chrono_literals;

RunningCore::RunningCore(DrivenProgram& program, std::string_view config, std::string_view plan)
    : folder_(program.home() / "core"), socket_(program.home() / "run/brask-tolmo/core.sock") {
    program.shell("started");  // and has started a core of its own, which this one replaces
    // The tray would ask this core for its groups at any time.
    program.call("patch_tolmo_config", {{"payload", Mapping{{"tray_proxy_groups_display_mode", "disable"}}}});
    // Otherwise requests to the former core would count as requests to this one.
    std::filesystem::remove(folder_ / "journal");
    std::ofstream(folder_ / "config.yaml") << config;
    this->plan(plan);
    start();
}

void RunningCore::plan(std::string_view yaml) const { std::ofstream(folder_ / "plan.yaml") << yaml; }

void RunningCore::start() {
    // A Unix socket can't be bound to a path that exists already.
    std::filesystem::remove(socket_);
    core_ = Child::start(
                {.path = sibling_program("tolmo-mihomo").take(),
                 .arguments = {"-d", folder_, "-f", folder_ / "config.yaml", core_socket_option, socket_},
                 .environment = {{"TOLMO_CORE_PLAN", folder_ / "plan.yaml"},
                                 {"TOLMO_CORE_JOURNAL", folder_ / "journal"}}})
                .take();
    Wait limit(10min);
    // Returns once a connection succeeds, so that a test can use the core at once. It tries every
    // 2 ms, for at most ten minutes.
    while (!http::connect("localhost", socket_, limit))
        if (!sleep_for(2ms, limit)) throw std::runtime_error("the core doesn't listen");
}

void RunningCore::kill() {
    ::kill(core_->pid(), SIGKILL);
    // The process must be gone before start puts another in its place.
    core_->wait_for_end(Wait(5min));
}

// A missing journal gives an empty list, and a line that isn't complete JSON is passed over.
std::vector<Value> core_journal(std::filesystem::path const& home, std::string_view event) {
    std::vector<Value> entries;
    std::ifstream file(home / "core/journal");
    for (std::string line; std::getline(file, line);)
        if (auto entry = read_json(line); entry && (*entry)["event"] == Value(event))
            entries.push_back(entry.take());
    return entries;
}

std::vector<std::string> RunningCore::requests() const {
    std::vector<std::string> all;
    for (auto const& entry : journal("request"))
        all.push_back(
            fmt::format("{} {} {}", *entry["method"].text(), *entry["target"].text(), *entry["body"].text()));
    return all;
}

}  // namespace tolmo
