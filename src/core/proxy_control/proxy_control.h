// Points the desktop's proxy setting at the core, keeps it there, and takes it back.
//
//     TRY(proxy.apply(wait));              // once a core is ready, or the settings have changed
//     proxy.refresh_proxy_guard(wait);
//     …
//     proxy.stop_guard_exclusive(wait);    // before the core stops
//     TRY(proxy.clear_with_retry(wait));
//
// It knows neither the core's life nor the companion service: callers hold the lifecycle lock. The setting
// is always written by this process, since it lives in the user's session.
#pragma once

#include "base/locks.h"
#include "brask-tolmo-task/watch_task.h"
#include "core/proxy_control/proxy_guard.h"
#include "core/proxy_control/proxy_target.h"
#include "ipc/command_failure.h"

namespace tolmo {

class Config;
class PendingFailures;

class ProxyControl {
public:
    struct Needs {
        Config& config;
        PendingFailures& failures;
        std::atomic<bool> const& exiting;
        std::uint16_t server_port;  // of the local server, which has the PAC script
    };
    explicit ProxyControl(Needs needs);

    // Writes what the latest settings ask for, off included, and leaves the guard stopped. A write that fails
    // halfway is turned off, and its failure has SystemProxyPartlyApplied. Success resolves the pending
    // failures of `operation`; a failure records none. While the program exits, nothing is turned on.
    Result<> apply(Wait const& wait, FailedOperation operation = FailedOperation::SystemProxyRestore);

    // Stops both guards and turns the proxy off, in up to three attempts. A lasting failure becomes a pending
    // failure of `operation`.
    Result<> clear_with_retry(Wait const& wait,
                              FailedOperation operation = FailedOperation::SystemProxyRestore);

    // After a successful apply: stops both guards, and starts the local one if that apply's settings want it.
    void refresh_proxy_guard(Wait const& wait);

    // Stops both guards. Returns false if the wait ended first.
    bool stop_guard_exclusive(Wait const& wait);

    // The service-side guard: while the core runs in the companion service, `send` is called at each interval
    // at which the desktop differs from the last apply. Does nothing unless the proxy and its guard are on.
    using Send = std::function<Result<>(SystemProxyRequest const&, Wait const&)>;
    void install_service_guard(Send send);

    // What the desktop holds, after a write that is under way. The bypass list is the text last written, as
    // long as the desktop holds its translation.
    Result<DesktopProxy> current(Wait const& wait);

    // Whether this run has turned the proxy on and has not succeeded in turning it off since.
    bool may_be_on() const { return may_be_on_; }

private:
    using WriteLock = TaskLock<struct ProxyWrite>;

    struct ServiceGuardRequest {
        ProxyTarget target;
        Send send;
        std::uint64_t generation;  // for the log
    };

    Result<> write_target(WriteLock::Held const&, ProxyTarget const& target, Wait const& wait);
    Result<> clear_inner(Wait const& wait);
    void start_guard(WriteLock::Held const&);
    void service_proxy_guard_task(ServiceGuardRequest const& request, Wait const& wait);
    Result<> repair_through_service(ServiceGuardRequest const& request, Wait const& wait);
    ProxyTarget applied() const;
    void set_applied(WriteLock::Held const&, ProxyTarget target);

    Needs const needs_;
    TaskLock<struct ProxyOperation> operation_lock_;  // a step of the service-side guard, or a stop of it
    WriteLock write_lock_;                            // after `operation_lock_`
    std::optional<ProxyGuard> guard_;                 // under `write_lock_`
    std::string written_bypass_;                      // under `write_lock_`

    std::atomic<bool> may_be_on_ = false;
    mutable std::mutex mutex_;
    ProxyTarget applied_;  // what the guards keep in place; changes only under `write_lock_`

    std::atomic<std::uint64_t> service_guard_generation_ = 0;
    WatchTask<ServiceGuardRequest> service_guard_;
};

}  // namespace tolmo
