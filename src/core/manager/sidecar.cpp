/*
 * Runs the core as a child process of this program and keeps the run state in step with it. A
 * start waits for the previous child to be gone, takes over a core launched early or launches a
 * new one under the execution lock, and polls it until it answers. Meanwhile a monitor task owns
 * that lock, follows the output and, once the child has ended, gathers the report, releases the
 * lock and only then signals the end. Starting, stopping and the cleanup after an unexpected end
 * are serialised by the lifecycle lock, which guards `process_`; the monitor itself works without
 * it, so a stop can wait for the monitor while holding it.
 */
#include "core/manager/sidecar.h"

#include <csignal>

#include <sys/stat.h>
#include <unistd.h>

#include <fmt/ranges.h>

#include "brask-tolmo-i18n/translation.h"
#include "brask-tolmo-logging/core_log_buffer.h"
#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-logging/logging_state.h"
#include "brask-tolmo-runtime-bundle/core_home.h"
#include "brask-tolmo-runtime-bundle/fake_addresses.h"
#include "brask-tolmo-service-ipc/client.h"
#include "brask-tolmo-service-ipc/execution.h"
#include "brask-tolmo-service-ipc/registration.h"
#include "brask-tolmo-task/retry.h"
#include "config/selected_core.h"
#include "core/proxy_control/proxy_control.h"
#include "corelink/core_words.h"
#include "corelink/mihomo.h"
#include "data/yaml.h"
#include "enhance/runtime_generator.h"
#include "platform/child.h"
#include "platform/core_command.h"
#include "platform/core_output.h"
#include "platform/processes.h"
#include "platform/sockets.h"
#include "platform/stale_connections.h"
#include "platform/tun_leftovers.h"
#include "platform/tun_name_server.h"
#include "platform/tun_routes.h"
#include "platform/user.h"
#include "tracing-marlow/span.h"
#include "utils/core_program.h"
#include "utils/dirs.h"

namespace tolmo {

using namespace std::chrono_literals;

// One run of the core. The monitor task shares ownership with `process_`, so the record outlives a
// reset of `process_` while the task still writes to it.
struct Sidecar::Process {
    std::shared_ptr<Child> child;
    Readiness token;
    bool is_stopped = false;  // by us; under the lifecycle lock
    Wait ended;               // stopped once the child is gone and the execution lock is free
    // To be read only after that.
    std::string last_line = "without output";
    std::string how_ended = "unknown";
    core_failure::StartFailed report;  // the latest that it printed, and how it ended

    // Sleeps without limit on a wait that either the caller's wait or `ended` stops. If `ended`
    // was stopped before, the callback runs at once and the sleep is over immediately. The result
    // comes from `ended` alone, so false means that the caller's time ran out first.
    bool wait_for_end(Wait const& wait) const {
        Wait const either(wait);
        std::stop_callback const on_end(ended.token(), [&] { either.stop(); });
        sleep_for(Duration::max(), either);
        return ended.ended();
    }
};

namespace {

constexpr auto category = LogCategory::Core;
// Bounds a whole stop, so `terminate_limit` is spent out of it: a core that ignores SIGTERM is
// killed after 1 s, which leaves about 4 s for the monitor to finish.
constexpr auto exit_limit = 5s;
// Between SIGTERM, on which the core takes down its TUN device and its routes, and SIGKILL.
constexpr auto terminate_limit = 1s;

// Goes by program name and by `-d` with exactly this home directory, so a core that another
// program runs in its own directory doesn't match.
std::optional<pid_t> find_core_in(std::string_view core_home) {
    auto const processes = running_processes();
    // A process list that can't be read gives the same answer as no core.
    if (!processes) return std::nullopt;
    auto const core = std::ranges::find_if(*processes, [&](RunningProcess const& process) {
        auto const& words = process.arguments;
        return std::ranges::count(core_builds, process.name) && words.size() > 1 && words[0] == "-d" &&
               words[1] == core_home;
    });
    return core == processes->end() ? std::nullopt : std::optional(core->pid);
}

// A failure is only logged, as the callers go on to wait for the end with a limit of their own.
// Inside this namespace the name hides the system's function, which therefore has to be called as
// `::kill`.
void kill(Child const& child) {
    if (auto killed = child.kill(); !killed)
        log_warn(category, "failed to terminate sidecar PID {}: {}", child.pid(), killed.failure().full());
}

}  // namespace

// Puts a readable message on a failure that stems from a running core and returns others
// unchanged. A core whose user isn't known is reported like one of our own.
Failure classify_core_already_running(Failure const& failure) {
    auto const* core = failure.find<CoreStillRunning>();
    if (!core) return failure;
    bool const is_another_users = core->user && core->user != getuid();
    return failure.context(
        std::string(translate(is_another_users ? "core.ofAnotherUser" : "core.alreadyRunning")));
}

void Sidecar::end_leftover_core(Wait const& wait) {
    auto const held = needs_.run_state.lifecycle_lock.lock(wait);
    auto const home = core_home_dir();
    if (!held || !home || process_ || early_) return;  // an early call of the page may have started ours
    auto const leftover = find_core_in(home->native());
    if (!leftover) return;
    log_warn(category, "Ending the core that an earlier run has left (PID {})", *leftover);
    // Each signal gets 20 checks, 50 ms apart, so SIGKILL follows only if the core is still found
    // after about a second.
    for (int const signal : {SIGTERM, SIGKILL}) {
        ::kill(*leftover, signal);
        if (retry_until_done({.attempts = 20, .delay = 50ms}, wait,
                             [&] { return !find_core_in(home->native()); }))
            return;
    }
}

// Starts a second time only if the first start failed and the monitor has meanwhile removed the
// core's cache. The flag is cleared first so that an earlier run can't cause this, and the second
// result is final, which rules out a loop.
Result<> Sidecar::start_core_by_sidecar(LifecycleLock::Held const& held, Wait const& wait) {
    has_lost_cache_ = false;
    auto started = start_once(held, wait);
    return started || !has_lost_cache_ ? started : start_once(held, wait);
}

Result<> Sidecar::start_once(LifecycleLock::Held const& held, Wait const& wait) {
    Span span("start_core_by_sidecar");
    auto& run_state = needs_.run_state;
    // The previous monitor holds the execution lock until its core is gone, so launching before
    // that would fail on our own lock.
    TRY(wait_sidecar_exit(Wait(wait, exit_limit)));
    auto core = TRY(launch(held, wait));
    run_state.mark_core_not_running(held);
    auto const child = core.child;
    span.record("pid", child->pid());
    process_ = std::make_shared<Process>(child, run_state.mark_ready(held));
    // The lock moves into the task, which keeps it for as long as the child lives. Cleanup comes
    // second in the same task and needs the lifecycle lock, so it can't interfere with the start
    // that still holds it.
    monitors_.run([this, process = process_, lock = std::move(core.lock)](Wait const& wait) mutable {
        monitor_sidecar_output(*process, std::move(lock), wait);
        cleanup_terminated_sidecar(*process, wait);
    });

    auto const ready = wait_core_ready(*process_, wait);
    if (ready) {
        run_state.set_running_mode(held, RunningMode::Sidecar);
        return {};
    }

    auto const ended = stop_core_by_sidecar(held, Wait());  // also when `wait` has ended
    // The caller then learns why the core wasn't ready; a failed stop is reported along with that
    // reason, not instead of it.
    if (ended) return ready;
    return fail("{}; failed to terminate unready sidecar PID {}: {}", ready.failure().full(), child->pid(),
                ended.failure().full());
}

Result<> Sidecar::stop_core_by_sidecar(LifecycleLock::Held const& held, Wait const& wait) {
    Wait const limit(wait, exit_limit);
    // Set before the signal, so that the cleanup doesn't take this end for one that the core came
    // to by itself.
    if (process_) process_->is_stopped = true;
    if (process_ && !(process_->child->terminate() && process_->wait_for_end(Wait(limit, terminate_limit))))
        kill(*process_->child);
    auto const ended = wait_sidecar_exit(limit);
    // Done even if the wait has failed. `process_` is kept in that case, and the next start has to
    // wait for it again.
    needs_.run_state.mark_core_not_running(held);
    return ended;
}

// Compares device and inode of the running program with those of the file that the settings
// select. A file replaced under the same path has another inode, while `/proc/<pid>/exe` still
// leads to the old one. Whatever can't be determined counts as unchanged.
bool Sidecar::core_file_has_changed(Wait const& wait) {
    auto const held = needs_.run_state.lifecycle_lock.lock(wait);
    auto const next = core_program(selected_core(*needs_.config.settings.data()));
    struct stat runs{}, there{};
    return held && process_ && next && stat(next->c_str(), &there) == 0 &&
           stat(fmt::format("/proc/{}/exe", process_->child->pid()).c_str(), &runs) == 0 &&
           std::pair(there.st_dev, there.st_ino) != std::pair(runs.st_dev, runs.st_ino);
}

// Succeeds at once without a process. `process_` is given up only after the end was signalled, so
// on a timeout it goes on blocking a new launch.
Result<> Sidecar::wait_sidecar_exit(Wait const& wait) {
    if (process_ && !process_->wait_for_end(wait))
        return fail("Sidecar has not exited; core handoff is blocked");
    process_.reset();
    return {};
}

Result<CoreExecutionLock> Sidecar::claim_core_execution(Wait const& wait) {
    auto const allowed = needs_.service.check_sidecar_handoff_allowed(wait);
    // A refused handoff becomes the failure of the lock, so that both cases go through the same
    // handling below.
    auto lock = allowed ? acquire_core_execution_lock() : Result<CoreExecutionLock>(allowed.failure());
    if (lock) return lock;
    if (auto const* service = lock.failure().find<ServiceStillRunning>())
        needs_.run_state.set_service_health(
            {ServiceHealthKind::Unavailable,
             fmt::format("service process {} is running without IPC; reinstall the service to replace it",
                         service->pid)});
    return classify_core_already_running(lock.failure());
}

Result<LaunchedCore> Sidecar::launch(LifecycleLock::Held const& held, Wait const& wait) {
    needs_.core.update_socket_path(TRY(path_to_string(TRY(sidecar_socket()))));
    bool const may_have_tun = needs_.run_state.snapshot_run_state().is_admin;
    // Written before the early core is considered, since its stamp shows whether that core was
    // launched with the same configuration.
    auto const file = TRY(needs_.generator.write_runtime_file(may_have_tun));
    auto const build = selected_core(*needs_.config.settings.latest());
    if (early_ && early_->build == build && early_->config == stamp_of(file).value_or({})) {
        log_info(category, "Nothing has changed since the last run, so the core was launched at once");
        early_core_ = 0;
        // Hands over the child together with its execution lock and empties `early_`, so that
        // `end_early_core` can't end a core now in use.
        return *std::exchange(early_, std::nullopt);
    }
    // Has to come before the claim: the early core holds the execution lock.
    end_early_core(held);
    auto lock = TRY(claim_core_execution(wait));
    // Now that no core can be running.
    if (auto const tidied = may_have_tun ? remove_tun_leftovers() : Result<>(); !tidied)
        log_warn(category, "{}", tidied.failure().full());
    return launch_core(build, file, std::move(lock));
}

// No monitor follows this core yet, so the wait is on the child itself, and it is killed without a
// SIGTERM first. Dropping `early_` releases its lock.
void Sidecar::end_early_core(LifecycleLock::Held const&) {
    if (!early_) return;
    log_info(category, "The core that was launched early is not needed");
    kill(*early_->child);
    early_->child->wait_for_end(Wait(exit_limit));
    early_.reset();
    early_core_ = 0;
}

// The core reads its whole configuration before it opens its socket. Until then connections are refused, which counts only
// after 30 seconds.
Result<> Sidecar::wait_core_ready(Process const& process, Wait const& wait) {
    // 1500 attempts, 20 ms apart, make the 30 seconds for refused connections. Other failures are
    // limited by `max_failures`: with up to 400 ms for the probe, 80 ms of sleep and the 20 ms
    // delay, 30 of them take at most about 15 s.
    constexpr RetryPolicy policy{.attempts = 1500, .delay = 20ms};
    constexpr int max_failures = 30;
    int failures = 0;
    bool is_silent = false;
    auto probe_core_ready = [&](Attempt& attempt) -> Result<> {
        // Reset each time, so that the last attempt alone decides which failure is reported.
        is_silent = false;
        if (process.child->wait_for_end(Wait(Duration::zero()))) {
            attempt.give_up = true;
            // The child is gone, but the monitor may still be writing the report, which may be
            // read only after `ended`.
            bool const is_read = process.wait_for_end(Wait(wait, exit_limit));
            if (!is_read) return fail("the core has ended: its output is still open");
            auto const why = process.report.fault.value_or(Fault{FaultKind::CoreEnded});
            return fail("the core has ended: {}", process.last_line).with(why);
        }
        Wait const soon(wait, 400ms);
        auto const answer = needs_.core.get_version(soon);
        if (answer) return {};
        auto failure = soon.timed_out() ? Failure("Mihomo readiness probe timed out") : answer.failure();
        bool const is_refused = http::is_connection_refused(failure);
        is_silent = is_refused || soon.timed_out();
        if (!is_refused) {
            log_debug(category, "sidecar readiness probe {}/{} failed: {}", ++failures, max_failures,
                      failure.full());
            sleep_for(80ms, wait);  // such a core needs time, not questions
        }
        attempt.give_up = failures == max_failures;
        return failure;
    };
    auto const ready = retry(policy, wait, probe_core_ready);
    if (ready) return {};
    // Only a core that refused or timed out at the last attempt is called silent. One that has
    // ended keeps the fault found in its report.
    return is_silent ? known_as(FaultKind::CoreSilent, ready.failure()).context(CoreUnanswering())
                     : ready.failure().context(CoreUnanswering::message());
}

// The child is killed when `wait` ends, which it does with the program.
void Sidecar::monitor_sidecar_output(Process& process, CoreExecutionLock lock, Wait const& wait) {
    auto keep = [&](Child::Stream, std::string_view bytes) {
        auto line = readable_core_output(bytes);
        needs_.logs.write_sidecar_line(line);
        process.last_line = line;
        needs_.output.push(std::move(line));
    };
    // Only an administrator's core may have a TUN device, so otherwise both stay empty.
    std::optional<TunRoutes> routes;
    std::optional<TunNameServer> dns;
    auto const warn = [](std::string const& text) { log_warn(category, "{}", text); };
    StaleConnections const stale(process.child->pid(), warn);
    if (needs_.run_state.snapshot_run_state().is_admin) {
        // Asks for the latest configuration at each call, so that addresses changed while the core
        // runs are seen.
        auto const current_fake_addresses = [&] {
            auto const config = needs_.generator.latest_config();
            return config ? fake_addresses(*config) : std::vector<IpPrefix>();
        };
        routes.emplace(process.child->pid(), current_fake_addresses, warn);
        dns.emplace(process.child->pid(), warn);
    }
    auto const end = process.child->follow(keep, wait);
    // Ended as soon as the child is, not at the end of the function, so that they are gone before
    // the lock is released and another core can start.
    routes.reset();
    dns.reset();
    needs_.run_state.end_ready(process.token);
    auto& [report, fault] = process.report;
    report = fmt::format("{}\n", fmt::join(needs_.output.snapshot(), "\n"));
    if (end) {
        auto const& how = process.how_ended =
            end->code ? fmt::format("Process terminated with code: {}", *end->code)
                      : fmt::format("Process terminated by signal: {}", *end->signal);
        needs_.logs.write_sidecar_line(how);
        // A core that a signal ends can't print why.
        fault = end->code ? corelink::fault_in_last_words(report) : Fault{FaultKind::CoreEnded};
        // A core ended by SIGKILL, signal 9, is thus recorded with 137.
        fault->values["exitCode"] =
            std::to_string(end->code ? *end->code : 128 + *end->signal);  // as in a shell
        report += how;
    }
    // Only an exit code other than 0 counts; after a signal there is no code, and the cache stays.
    // The flag must be set before `ended` is signalled, because `start_core_by_sidecar` reads it
    // after that.
    if (auto const home = core_home_dir(); home && end && end->code.value_or(0) != 0)
        has_lost_cache_ = remove_core_cache(*home);
    // Before `ended` is signalled: then the next core can start, and this would clear its first lines.
    needs_.output.clear();

    // What it has forked has its name, and would count as a second core at the next start.
    kill(*process.child);
    // Waits up to about half a second while the execution lock is still held.
    retry_until_done({.attempts = 50, .delay = 10ms}, wait, [] { return ensure_no_running_core().ok(); });
    {
        // Releases the lock before `ended` is signalled, since whoever wakes up may claim it right
        // away.
        auto const released = std::move(lock);
    }
    process.ended.stop();
}

// Does nothing after a stop, or if the companion service runs a core by the time the lock is free. A core can also end
// before its start does, which has changed the mode then.
void Sidecar::cleanup_terminated_sidecar(Process const& process, Wait const& wait) {
    auto const held = needs_.run_state.lifecycle_lock.lock(wait);
    // While this waited for the lock, a stop may have reset `process_` or a new start replaced it;
    // then this run is no longer the current one.
    if (!held || process_.get() != &process) return;
    process_.reset();
    if (process.is_stopped || needs_.run_state.get_running_mode() == RunningMode::Service) return;
    log_warn(category, "The core has ended by itself ({}); its last line: {}", process.how_ended,
             process.last_line);
    // The desktop must not keep pointing at a dead port.
    if (auto cleared = needs_.proxy.clear_with_retry(wait); !cleared)
        log_error(category, "failed to clear the system proxy after the core ended: {}",
                  cleared.failure().full());
    // Unlike a stop, this passes on the report, so that the run state has the reason for the end.
    needs_.run_state.mark_core_not_running(*held, process.report);
}

}  // namespace tolmo
