#include "service/service_process.h"

#include <csignal>

#include <fcntl.h>
#include <fmt/ranges.h>
#include <poll.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>

#include "base/files.h"
#include "base/print_error.h"
#include "base/system_error.h"
#include "brask-tolmo-service-ipc/client.h"
#include "brask-tolmo-task/retry.h"
#include "platform/child.h"
#include "platform/core_command.h"
#include "platform/tun_leftovers.h"
#include "service/layout.h"
#include "service/privileges.h"

namespace tolmo::service {

namespace {

using namespace std::chrono_literals;

// Longer than the core's end takes, and short enough for a user who waits for a repair.
constexpr auto stop_limit = 5s;
constexpr char unit_name[] = "brask-tolmo-service.service";
constexpr char unit_file[] = "/etc/systemd/system/brask-tolmo-service.service";
constexpr char start_link[] = "/etc/systemd/system/multi-user.target.wants/brask-tolmo-service.service";
// KillMode: the service stops its core in order. The homes stay visible, since assets are read from there.
// SELinux lets systemd run nothing below /var, so `env` does.
constexpr char unit[] = R"([Unit]
Description=Nimbro's companion service
After=network.target
RequiresMountsFor={folder}

[Service]
Type=exec
ExecStart=/usr/bin/env {program}
SyslogIdentifier=brask-tolmo-service
Restart=on-failure
RestartSec=2
KillMode=mixed
TimeoutStopSec={stop_limit}
LimitNOFILE=65536
NoNewPrivileges=yes
ProtectSystem=full

[Install]
WantedBy=multi-user.target
)";

bool has_systemd() { return !is_missing("/run/systemd/system"); }

std::filesystem::path own_log() { return log_folder() / "service.log"; }

// Without our output, so that no caller of the installer waits for the service to end.
Result<> start_detached() {
    Descriptor log(open(own_log().c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_APPEND | O_CLOEXEC, 0600));
    if (!log) return SystemError().context("failed to open {}", own_log().string());
    return start_outliving({.path = installed_program(service_program),
                            .environment = core_environment(),
                            .knows_our_environment = false},
                           std::move(log));
}

// The service is the installer's only child.
bool has_detached_service_ended() { return waitpid(-1, nullptr, WNOHANG) != 0; }

}  // namespace

Result<> run_tool(std::string const& name, std::vector<std::string> const& arguments, Wait const& wait) {
    auto run = TRY(run_program({.path = name,
                                .arguments = arguments,
                                .environment = core_environment(),
                                .knows_our_environment = false},
                               wait));
    if (run.code != 0) return fail("{} {} failed: {}", name, fmt::join(arguments, " "), run.err);
    return {};
}

Result<std::optional<std::string>> enable_service(Wait const& wait) {
    if (!has_systemd()) return std::nullopt;
    TRY(save_file_atomically(unit_file,
                             fmt::format(unit, fmt::arg("folder", service_state_folder().native()),
                                         fmt::arg("program", installed_program(service_program).native()),
                                         fmt::arg("stop_limit", stop_limit.count()))));
    if (chmod(unit_file, 0644) != 0) return SystemError();
    TRY(run_tool("systemctl", {"daemon-reload"}, wait));
    TRY(run_tool("systemctl", {"enable", unit_name}, wait));
    return start_link;
}

Result<> disable_service(Wait const& wait) {
    if (!has_systemd() || is_missing(unit_file)) return {};
    TRY(run_tool("systemctl", {"disable", unit_name}, wait));
    if (unlink(unit_file) != 0) return SystemError().context("failed to remove {}", unit_file);
    return run_tool("systemctl", {"daemon-reload"}, wait);
}

Result<> start_service(Wait const& wait) {
    // /var may be mounted with `noexec`. systemd wouldn't report that, since what it runs is `env`.
    auto const program = installed_program(service_program);
    if (access(program.c_str(), X_OK) != 0)
        return SystemError().context("failed to run {}", program.native());
    bool const by_unit = has_systemd();
    TRY(by_unit ? run_tool("systemctl", {"restart", unit_name}, wait) : start_detached());
    ServiceClient client({.default_timeout = 5s, .max_retries = 0});
    TRY(retry({.attempts = UINT64_MAX, .delay = 20ms}, Wait(wait, 30s),
              [&](Attempt& attempt) {
                  attempt.give_up = !by_unit && has_detached_service_ended();
                  return client.get_service_version(wait);
              })
            .context("the service did not start; see {}",
                     by_unit ? fmt::format("journalctl -u {}", unit_name) : own_log().string()));
    return {};
}

void tidy_up_after_killed_service(Wait const& wait) {
    for (Wait const soon(wait, 1s); sleep_for(100ms, soon);)
        if (auto const tidied = remove_tun_leftovers(); !tidied)
            return print_error("{}\n", tidied.failure().full());
}

Result<> stop_service(Wait const& wait) {
    // Else systemd would start it again. A failure shows below, or at the next step.
    if (has_systemd() && !is_missing(unit_file)) (void)run_tool("systemctl", {"stop", unit_name}, wait);
    auto const service = TRY(query_service_process());
    if (service.state != ServiceProcess::State::Running) return {};
    Descriptor const process(static_cast<int>(syscall(SYS_pidfd_open, service.pid, 0)));
    SystemError const not_opened;
    // Asked again, since its id may have gone to another process before we held it.
    if (TRY(query_service_process()).pid != service.pid) return {};
    if (!process) return not_opened.context("failed to stop the service");
    auto const send = [&](int signal) { syscall(SYS_pidfd_send_signal, process.get(), signal, nullptr, 0); };
    send(SIGTERM);
    send(SIGCONT);
    if (wait_ready(process.get(), POLLIN, Wait(wait, stop_limit))) return {};
    send(SIGKILL);
    if (!wait_ready(process.get(), POLLIN, wait)) return wait.failure().context("the service did not end");
    tidy_up_after_killed_service(wait);
    return {};
}

}  // namespace tolmo::service
