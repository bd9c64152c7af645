#include "core/proxy_control/proxy_cleanup.h"

#include <csignal>
#include <sstream>

#include "base/files.h"
#include "brask-tolmo-logging/log.h"
#include "platform/processes.h"
#include "utils/home_entries.h"

namespace tolmo {

namespace {

constexpr std::string_view program_name = "brask-tolmo-proxy-cleanup";

// Of the same data folder, which only one instance uses at a time.
bool cleans_up_after(std::string const& data_folder, RunningProcess const& process) {
    return process.name == program_name && !process.arguments.empty() &&
           process.arguments.front() == data_folder;
}

// A cleanup process whose desktop refuses or hangs would go on for minutes.
Result<> end_earlier_cleanup(std::string const& data_folder, Wait const& wait) {
    Wait const usual_end(wait, std::chrono::seconds(3)), limited(wait, std::chrono::seconds(5));
    for (;;) {
        auto processes = TRY(running_processes());
        std::erase_if(processes, [&](auto& process) { return !cleans_up_after(data_folder, process); });
        if (processes.empty()) return {};
        if (usual_end.timed_out())
            for (auto const& process : processes) kill(process.pid, SIGKILL);
        if (!sleep_for(std::chrono::milliseconds(20), limited)) return limited.failure();
    }
}

void log_not_prepared(Failure const& why) {
    log_warn(LogCategory::Core, "the system proxy would stay on if this program were killed: {}", why.full());
}

}  // namespace

// A proxy that is still on now must yet be turned off.
ProxyCleanup::~ProxyCleanup() {
    restarts_.reset();
    if (process_) process_->leave_running();
}

std::vector<std::string> ProxyCleanup::addresses_of_last_run() {
    auto const file = home_path(HomeEntry::ProxyAddresses);
    std::istringstream lines(file ? read_bytes(*file).value_or("") : "");
    std::vector<std::string> addresses;
    for (std::string line; std::getline(lines, line);)
        if (!line.empty()) addresses.push_back(line);  // there may have been no address before
    return addresses;
}

void ProxyCleanup::prepare(std::string const& address, Wait const& wait) {
    if (restarts_ && address == address_) return;
    if (auto started = start(address, wait); !started) log_not_prepared(started.failure());
}

Result<> ProxyCleanup::start(std::string const& address, Wait const& wait) {
    auto const data_folder = TRY(app_home_dir()).string();
    if (!restarts_)
        if (auto ended = end_earlier_cleanup(data_folder, wait); !ended)
            log_warn(LogCategory::Core, "the system proxy may be turned off by an earlier run's cleanup: {}",
                     ended.failure().full());
    // A full disk must not cost the rest.
    (void)save_file_atomically(TRY(home_path(HomeEntry::ProxyAddresses)),
                               fmt::format("{}\n{}\n", address, address_), {.lasting = false})
        .ok();
    Program const program{.path = TRY(sibling_program(program_name)),
                          .arguments = {data_folder, address, address_},
                          .drops_output = true,
                          .outlives_us = true};
    // Replaced only once the new one runs.
    auto process = TRY(Child::start(program));
    restarts_.reset();
    process_ = std::move(process);
    restarts_.emplace("proxy-cleanup", [this, program](Wait const& wait) { keep_running(program, wait); });
    address_ = address;
    return {};
}

void ProxyCleanup::keep_running(Program const& program, Wait const& wait) {
    while (process_->wait_for_end(wait)) {
        auto restarted = Child::start(program);
        if (restarted)
            process_ = *restarted;
        else
            log_not_prepared(restarted.failure());
        // The process may be killed time and again.
        sleep_for(restarted ? std::chrono::seconds(1) : std::chrono::minutes(1), wait);
    }
}

void ProxyCleanup::cancel() {
    if (auto const file = home_path(HomeEntry::ProxyAddresses)) (void)remove_file_if_exists(*file).ok();
    restarts_.reset();
    process_.reset();
    address_.clear();
}

}  // namespace tolmo
