// Points the desktop's proxy setting at the core, keeps it there, and takes it back. Nothing else in the program writes it.
//
//     TRY(proxy.apply(wait));              // once a core is ready, or the settings have changed
//     proxy.refresh_proxy_guard(wait);
//     …
//     TRY(proxy.clear_with_retry(wait));   // before the core stops
//
// What the user or another program has changed in the desktop's settings stays:
//
//     another address, or none       until the user uses the switch or changes the proxy's settings, or the program starts
//     other exceptions               likewise; they don't take the proxy away
//     a proxy that is set by hand    for good while the switch is off, even if it names the core's port
//
// What still points at the core is turned off whenever no core runs, and on again with the next one. Of a desktop's two
// stores (sysrelay/desktop_proxy.h), each is judged by itself. Only the guard, if the user wants it, puts everything back.
//
// This class knows neither the core's life nor the companion service: callers hold the lifecycle lock. The setting
// is always written by this process, since it lives in the user's session.
#pragma once

#include <set>

#include "base/locks.h"
#include "core/proxy_control/proxy_cleanup.h"
#include "core/proxy_control/proxy_guard.h"
#include "core/proxy_control/proxy_target.h"
#include "ipc/command_failure.h"

namespace tolmo {

class Config;
class PendingFailures;
class RunState;
enum class SystemProxyState : std::uint8_t;

// Why the desktop's setting isn't as it should be, for callers that were to change it.
Failure proxy_not_written(Failure const& why);

// Where the proxy is turned on.
enum class ProxyReach : std::uint8_t { Everywhere, UnlessTakenAway };

class ProxyControl {
public:
    struct Needs {
        Config& config;
        PendingFailures& failures;
        RunState& run_state;  // is told whether the desktop points at the core
        std::atomic<bool> const& exiting;
        std::uint16_t server_port;                         // of the local server, which has the PAC script
        std::function<void()> on_missed_by_browsers = {};  // open ones, when the proxy is first turned on
    };
    explicit ProxyControl(Needs needs) : needs_(needs) {}

    // Writes what the latest settings ask for, and leaves the guard stopped. A write that fails halfway is turned off, and
    // its failure has SystemProxyPartlyApplied. Success resolves the pending failures of `operation`; a failure records
    // none. While the program exits, nothing is turned on.
    Result<> apply(ProxyReach reach, Wait const& wait,
                   FailedOperation operation = FailedOperation::SystemProxyRestore);

    // For the end of a change, after an apply that the desktop has refused: it is carried out in the background as soon as
    // the desktop takes it. The next write here ends that.
    void keep_applying(Wait const& wait);

    // Stops the guard and turns the proxy off, in up to three attempts, wherever it still points at the core. A lasting
    // failure becomes a pending failure of `operation`, and is tried again in the background until the next write.
    Result<> clear_with_retry(Wait const& wait,
                              FailedOperation operation = FailedOperation::SystemProxyRestore);

    // After a successful apply: starts the guard anew. Unless that apply's settings want more, it only watches.
    void refresh_proxy_guard(Wait const& wait);

    // Whether the latest settings ask for what was written last. What has become of that is the guard's affair: without it,
    // the desktop's own settings have the last word.
    bool is_applied() const;
    bool is_off() const { return applied() == ProxyTarget(); }
    // A desktop that hangs holds up each question for seconds. Once it is known, only the background should ask.
    bool desktop_is_silent() const { return desktop_is_silent_; }

    // For a mixed port that was closed for a time: browsers that it has refused go past it, for minutes or until they end.
    // A PAC script is then to be applied again, which makes them read it anew.
    void outdate_script() { script_is_outdated_ = true; }

    // What the desktop holds, after a write that is under way. The bypass list is the text last written, as
    // long as the desktop holds its translation.
    Result<DesktopProxy> current(Wait const& wait);

    // Whether this run has turned the proxy on and has not succeeded in turning it off since.
    bool may_be_on() const { return may_be_on_; }

private:
    using WriteLock = TaskLock<LockRank::ProxyWrite>;

    // Unknown after a write that failed halfway and could not be turned off.
    using Addresses = std::optional<std::vector<std::string>>;
    struct Write;

    ProxyTarget latest_target(std::uint64_t script_number) const;
    ProxyTarget latest_target_with_new_script();
    Write write_of(WriteLock::Held const&, ProxyTarget const& target) const;
    Result<> write_target(WriteLock::Held const&, Write write, Wait const& wait);
    void write_in_background(WriteLock::Held const&, ProxyTarget const& target);
    Result<> clear_inner(Wait const& wait);
    void set_written(WriteLock::Held const&, Write const& write);
    void start_guard(WriteLock::Held const&, ProxyTarget const& target,
                     std::function<Result<>(Wait const&)> unfinished_write = {});
    std::optional<ProxyTarget> applied() const;
    void set_applied(WriteLock::Held const&, std::optional<ProxyTarget> target);
    void set_may_be_on(WriteLock::Held const&, bool may_be_on, SystemProxyState state);

    Needs const needs_;
    WriteLock write_lock_;
    ProxyCleanup cleanup_;                       // under `write_lock_`; prepared while `may_be_on_`
    std::string written_bypass_;                 // under `write_lock_`
    std::optional<bool> open_browsers_miss_it_;  // since this run's first write. Under `write_lock_`.
    // Where this run or a killed one may have sent clients since the proxy was off. Under `write_lock_`.
    Addresses own_addresses_ = ProxyCleanup::addresses_of_last_run();
    // The desktop's stores in which the proxy is off only for want of a core. None while the switch is off, and before the
    // first write. Under `write_lock_`.
    std::optional<std::set<std::string, std::less<>>> paused_stores_;

    std::atomic<bool> script_is_outdated_ = false;
    std::atomic<bool> may_be_on_ = false;
    std::atomic<bool> desktop_is_silent_ = false;
    mutable std::mutex mutex_;
    std::optional<ProxyTarget> applied_;  // none after a failed write; changes only under `write_lock_`
    std::optional<ProxyGuard> guard_;     // under `write_lock_`; the last, since its thread uses the others
};

}  // namespace tolmo
