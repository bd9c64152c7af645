#include "core/proxy_control/proxy_control.h"

#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-task/retry.h"
#include "config/config.h"
#include "core/notify/pending_failures.h"
#include "core/runstate/run_state.h"
#include "ipc/system_proxy_error.h"
#include "sysrelay/bypass.h"
#include "tracing-marlow/span.h"

namespace tolmo {

namespace {

constexpr auto category = LogCategory::Core;
constexpr RetryPolicy write_policy{.attempts = 3, .delay = std::chrono::milliseconds(100)};
constexpr auto retry_limit = std::chrono::seconds(5);  // a desktop that hangs is asked only once

Result<> turn_proxy_off(Wait const& wait) {
    auto written = write_desktop_proxy(ProxyOff{}, wait);
    if (!written) log_warn(category, "failed to turn the global proxy off: {}", written.failure().full());
    return written;
}

// If the addresses are unknown, wherever it sends clients.
Result<> turn_proxy_off_at(std::optional<std::vector<std::string>> const& addresses, Wait const& wait) {
    return addresses ? turn_off_desktop_proxy_at(*addresses, wait) : turn_proxy_off(wait);
}

}  // namespace

ProxyTarget ProxyControl::latest_target() const {
    return desired_proxy_target(*needs_.config.settings.latest(), needs_.config.get_effective_mixed_port(),
                                needs_.server_port);
}

// Where a killed run has sent clients.
std::string ProxyControl::usual_address() const {
    auto settings = *needs_.config.settings.latest();
    settings.enable_system_proxy = true;
    return proxy_address(
        desired_proxy_target(settings, needs_.config.get_effective_mixed_port(), needs_.server_port).setting);
}

bool ProxyControl::is_applied(Wait const& wait) const {
    auto const target = latest_target();
    return applied() == target &&
           (!target.is_on() || desktop_proxy_matches(target.setting, wait).value_or(false));
}

Result<> ProxyControl::apply(Wait const& wait, FailedOperation operation) {
    Span span("apply");
    span.record("route", "Local");
    auto const held = TRY(write_lock_.lock(wait));
    auto const target = latest_target();
    // The exit may already have cleared the proxy, and wouldn't do so again.
    if (needs_.exiting && target.is_on()) return {};
    TRY(write_target(held, target, wait));
    needs_.failures.resolve_operation_failures(operation);
    return {};
}

Result<> ProxyControl::write_target(WriteLock::Held const& held, ProxyTarget const& target,
                                    Wait const& wait) {
    bool const guard_was_running = guard_.has_value();
    guard_.reset();
    // A browser reads the script again only if the setting has changed.
    auto const before = applied();
    bool const has_new_script = std::holds_alternative<Autoproxy>(target.setting) && before &&
                                before->is_on() && before->mixed_port != target.mixed_port;
    if (has_new_script) (void)turn_proxy_off(wait).ok();
    if (target.is_on()) cleanup_.prepare(proxy_address(target.setting), wait);
    bool has_changed = false;
    auto const written = retry(write_policy, Wait(wait, retry_limit), [&](Attempt&) {
        auto once = write_desktop_proxy(target.setting, wait);
        if (!once) has_changed |= once.failure().find<ProxySettingsError>()->partial;
        return once;
    });
    if (written) {
        set_written(held, target);
        return {};
    }
    if (!has_changed) {
        if (!may_be_on_) cleanup_.cancel();
        if (guard_was_running && before && before->is_on()) start_guard(held, *before);
        return written;
    }
    set_applied(held, std::nullopt);
    auto const off = turn_proxy_off(wait);
    written_address_ = off ? std::optional("") : std::nullopt;
    set_may_be_on(held, !off);
    if (!off)
        log_warn(category, "failed to force the system proxy off after a partial write: {}",
                 off.failure().full());
    return written.failure().context(SystemProxyPartlyApplied{});
}

void ProxyControl::keep_turning_on(Wait const& wait) {
    auto const held = write_lock_.lock(wait);
    auto const target = latest_target();
    if (!held || needs_.exiting || !target.is_on()) return;
    guard_.reset();
    // From now on it may be on at any time.
    cleanup_.prepare(proxy_address(target.setting), wait);
    may_be_on_ = true;
    written_address_ = std::nullopt;
    set_applied(*held, std::nullopt);
    needs_.run_state.set_system_proxy_active(false);
    // The lock isn't held during the write, so that it holds up nobody.
    start_guard(*held, target, [this, target](Wait const& wait) -> Result<> {
        if (auto written = write_desktop_proxy(target.setting, wait); !written) {
            if (written.failure().find<ProxySettingsError>()->partial) (void)turn_proxy_off(wait).ok();
            return written;
        }
        set_written(TRY(write_lock_.lock(wait)), target);
        needs_.failures.resolve_operation_failures(FailedOperation::SystemProxyRestore);
        return {};
    });
}

Result<> ProxyControl::clear_with_retry(Wait const& wait, FailedOperation operation) {
    auto cleared = retry(write_policy, Wait(wait, retry_limit), [&](Attempt& attempt) {
        auto result = clear_inner(wait);
        if (!result && !wait.ended() && attempt.index + 1 < write_policy.attempts)
            log_warn(category, "clearing the system proxy failed (attempt {}/{}); retrying: {}",
                     attempt.index + 1, write_policy.attempts, result.failure().full());
        return result;
    });
    if (!cleared && cleared.failure().find<SystemProxyError>())  // else the wait has ended
        needs_.failures.record_proxy_failure(operation, cleared.failure());
    return cleared;
}

Result<> ProxyControl::clear_inner(Wait const& wait) {
    Span span("clear_inner");
    span.record("route", "Local");
    auto const held = TRY(write_lock_.lock(wait));
    guard_.reset();
    set_applied(held, std::nullopt);  // so that a late refresh starts no guard
    auto const addresses = possible_addresses(held);
    if (auto const off = turn_proxy_off_at(addresses, wait); !off) {
        start_guard(held, ProxyTarget(), [this, addresses](Wait const& wait) -> Result<> {
            TRY(turn_proxy_off_at(addresses, wait));
            set_written(TRY(write_lock_.lock(wait)), ProxyTarget());
            needs_.failures.resolve_operation_failures(FailedOperation::SystemProxyRestore);
            return {};
        });
        // A desktop whose setting can't even be read must not keep a core from stopping that it was never pointed at.
        if (!may_be_on_) return {};
        return off.failure().context(SystemProxyError{SystemProxyErrorKind::SystemCallFailed});
    }
    set_written(held, ProxyTarget());
    return {};
}

ProxyControl::Addresses ProxyControl::possible_addresses(WriteLock::Held const&) const {
    if (!written_address_) return std::nullopt;
    return {{*written_address_, usual_address()}};
}

void ProxyControl::set_written(WriteLock::Held const& held, ProxyTarget const& target) {
    if (auto const* fixed = std::get_if<Sysproxy>(&target.setting)) written_bypass_ = fixed->bypass;
    written_address_ = proxy_address(target.setting);
    set_may_be_on(held, target.is_on());
    set_applied(held, target);
}

void ProxyControl::refresh_proxy_guard(Wait const& wait) {
    log_info(category, "Refreshing system proxy guard...");
    auto const held = write_lock_.lock(wait);
    if (!held) return;
    guard_.reset();
    if (auto const target = applied().value_or(ProxyTarget()); !target.is_on()) {
        log_info(category, "System proxy is disabled.");
    } else if (!target.guard_seconds) {
        log_info(category, "System proxy guard is disabled.");
        start_guard(*held, target);  // which only watches
    } else {
        log_info(category, "Updating system proxy with duration: {} seconds", *target.guard_seconds);
        log_info(category, "Starting system proxy guard...");
        start_guard(*held, target);
    }
    needs_.failures.resolve_guard_failures();
}

void ProxyControl::start_guard(WriteLock::Held const&, ProxyTarget const& target,
                               std::function<Result<>(Wait const&)> unfinished_write) {
    guard_.emplace(ProxyGuard::Needs{
        .expected = target.setting,
        .interval = target.guard_interval(),
        .repairs = target.guard_seconds.has_value(),
        .on_checked = [this](bool holds) { needs_.run_state.set_system_proxy_active(holds); },
        .unfinished_write = std::move(unfinished_write)});
}

Result<DesktopProxy> ProxyControl::current(Wait const& wait) {
    auto const held = TRY(write_lock_.lock(wait));
    auto desktop = TRY(read_desktop_proxy(wait));
    if (bypass_entries(desktop.fixed.bypass) == bypass_entries(written_bypass_))
        desktop.fixed.bypass = written_bypass_;
    return desktop;
}

std::optional<ProxyTarget> ProxyControl::applied() const {
    std::lock_guard guard(mutex_);
    return applied_;
}

void ProxyControl::set_applied(WriteLock::Held const&, std::optional<ProxyTarget> target) {
    std::lock_guard guard(mutex_);
    applied_ = std::move(target);
}

void ProxyControl::set_may_be_on(WriteLock::Held const&, bool may_be_on) {
    may_be_on_ = may_be_on;
    if (!may_be_on) cleanup_.cancel();
    needs_.run_state.set_system_proxy_active(may_be_on);
}

}  // namespace tolmo
