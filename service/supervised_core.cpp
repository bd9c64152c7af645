#include "service/supervised_core.h"

#include <csignal>

#include <sys/socket.h>
#include <sys/un.h>

#include "base/print_error.h"
#include "base/unix_time.h"
#include "brask-tolmo-runtime-bundle/core_home.h"
#include "platform/core_command.h"
#include "platform/sockets.h"
#include "platform/stale_connections.h"
#include "platform/tun_name_server.h"
#include "platform/tun_routes.h"
#include "service/denial.h"
#include "service/layout.h"
#include "service/runtime_folder.h"

namespace tolmo::service {

namespace {

using namespace std::chrono_literals;

constexpr auto start_limit = 20s;  // the program waits 30 s for its answer
constexpr auto stop_limit = 3s;
constexpr auto restart_delay = 1s;  // not after a single end: until the core is back, traffic leaves directly
constexpr std::size_t fatal_ends = 5;
constexpr auto fatal_span = 1min;

// A configuration can make the core read and write any file. So it runs as its owner, and has only the
// capabilities that TUN needs.
Program core_program(User user, std::string const& name) {
    Program program{.path = installed_program(name),
                    .arguments = core_arguments(core_home(user.uid), runtime_config_file(user.uid),
                                                service_core_socket(user.uid)),
                    .environment = core_environment(),
                    .knows_our_environment = false,
                    .limits = core_limits};
    if (user.uid == 0) return program;
    constexpr auto capabilities = "-all,+net_admin,+net_raw,+net_bind_service";
    // The change of user clears the signal that Child has asked for.
    program.arguments.insert(program.arguments.begin(),
                             {"--reuid", std::to_string(user.uid), "--regid", std::to_string(user.gid),
                              "--clear-groups", "--inh-caps", capabilities, "--ambient-caps", capabilities,
                              "--no-new-privs", "--pdeathsig", "KILL", program.path});
    program.path = "setpriv";
    return program;
}

// The user can replace the socket by a link, so root doesn't connect there.
bool is_listening(User user) {
    auto const rights = UserRights::take(user);
    Descriptor const probe(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    sockaddr_un address{.sun_family = AF_UNIX, .sun_path = {}};
    service_core_socket(user.uid).native().copy(address.sun_path, sizeof address.sun_path - 1);
    return rights && connect(probe.get(), reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
}

std::string describe(Result<Child::End> const& end) {
    if (!end) return end.failure().full();
    return end->code ? fmt::format("exit code {}", *end->code) : fmt::format("signal {}", *end->signal);
}

}  // namespace

Result<> SupervisedCore::start(CoreExecutionLock lock, Wait const& wait) {
    TRY(make_folder(service_core_socket(user_.uid).parent_path(), user_, 0700));
    auto core = TRY(launch());
    supervisor_.emplace(
        "core", [this, core = std::move(core), lock = std::move(lock)](Wait const& wait) mutable {
            {
                auto const held = std::move(lock);
                supervise(std::move(core), wait);
            }
            std::lock_guard guard(mutex_);  // only now, so that a sidecar can start as soon as this is seen
            if (!stopping_) status_.service_state = ServiceState::Fatal;
        });
    return wait_for_socket(Wait(wait, start_limit));
}

Result<> SupervisedCore::wait_for_socket(Wait const& wait) {
    for (;;) {
        bool const listens = is_listening(user_);
        std::unique_lock lock(mutex_);
        if (status_.last_core_exit_reason) {
            auto const lines = log_.last_lines();
            return Denial{service_code::core_ended,
                          fmt::format("the core ended at its start: {}{}", *status_.last_core_exit_reason,
                                      lines.empty() ? "" : ": " + lines.back())};
        }
        if (listens) {
            status_.service_state = ServiceState::Running;
            return {};
        }
        lock.unlock();
        if (sleep_for(10ms, wait)) continue;
        auto const failure = wait.failure().context("the core did not open its socket");
        return wait.timed_out() ? Failure(Denial{service_code::core_unanswering, failure.full()}) : failure;
    }
}

Result<std::shared_ptr<Child>> SupervisedCore::launch() {
    std::lock_guard guard(mutex_);
    if (stopping_) return Stopped();
    if (auto const rights = UserRights::take(user_)) remove_unusable_files(core_home(user_.uid));
    child_ = TRY(Child::start(core_program(user_, name_)));
    status_.core_pid = child_->pid();
    status_.core_started_at = unix_time();
    if (status_.service_state == ServiceState::RecoveringCore) {
        status_.service_state = ServiceState::Running;
        status_.last_recovery_at = status_.core_started_at;
        ++status_.restart_count;
    }
    return child_;
}

void SupervisedCore::supervise(Result<std::shared_ptr<Child>> core, Wait const& wait) {
    auto const keep = [&](Child::Stream, std::string_view line) { log_.write(line); };
    auto const report = [](std::string const& text) { print_error("{}\n", text); };
    auto const current_fake_addresses = [this] {
        std::lock_guard guard(mutex_);
        return fake_addresses_;
    };
    for (;; core = launch()) {
        std::optional<TunRoutes> routes;
        std::optional<TunNameServer> dns;
        std::optional<StaleConnections> stale;
        if (core) {
            stale.emplace((*core)->pid(), report);
            routes.emplace((*core)->pid(), current_fake_addresses, report);
            dns.emplace((*core)->pid(), report);
        }
        auto const end = core ? core.take()->follow(keep, wait) : Result<Child::End>(core.failure());
        auto const reason = describe(end);
        if (end && end->code.value_or(0) != 0)
            if (auto const rights = UserRights::take(user_)) remove_core_cache(core_home(user_.uid));
        routes.reset();  // tidies up after the core
        dns.reset();
        stale.reset();
        print_error("the core of user {} ended: {}\n", user_.uid, reason);
        if (!record_end(reason)) return;
        if (recent_ends_.size() > 1 && !sleep_for(restart_delay, wait)) return;
    }
}

bool SupervisedCore::record_end(std::string const& reason) {
    std::shared_ptr<Child> ended;  // its destructor may wait, so it goes after the guard
    std::lock_guard guard(mutex_);
    ended = std::move(child_);
    status_.core_pid.reset();
    status_.last_core_exit_reason = reason;
    if (stopping_ || status_.service_state == ServiceState::Starting) return false;
    status_.service_state = ServiceState::RecoveringCore;
    recent_ends_.push_back(Clock::now());
    while (recent_ends_.back() - recent_ends_.front() > fatal_span) recent_ends_.pop_front();
    return recent_ends_.size() < fatal_ends;
}

void SupervisedCore::stop() {
    std::unique_lock lock(mutex_);
    stopping_ = true;
    auto child = child_;
    lock.unlock();
    if (child) {
        (void)child->terminate().ok();
        if (!child->wait_for_end(Wait(stop_limit))) (void)child->kill();
        // The supervisor reads the core's last lines before its own wait is ended.
        for (Wait const rest(1s); status().core_pid && sleep_for(2ms, rest);) continue;
        child.reset();
    }
    supervisor_.reset();
}

void SupervisedCore::set_fake_addresses(std::vector<IpPrefix> ranges) {
    std::lock_guard guard(mutex_);
    fake_addresses_ = std::move(ranges);
}

ServiceStatusSnapshot SupervisedCore::status() const {
    std::lock_guard guard(mutex_);
    return status_;
}

}  // namespace tolmo::service
