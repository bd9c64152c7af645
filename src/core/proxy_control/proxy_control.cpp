#include "core/proxy_control/proxy_control.h"

#include "brask-tolmo-faults/fault.h"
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

using Addresses = std::optional<std::vector<std::string>>;

bool is_silent(Failure const& failure) {
    auto const* error = failure.find<ProxySettingsError>();
    return error && error->is_silent;
}

Result<> turn_proxy_off(Wait const& wait) {
    auto written = write_desktop_proxy(ProxyOff{}, wait);
    if (!written) log_warn(category, "failed to turn the global proxy off: {}", written.failure().full());
    return written;
}

}  // namespace

ProxyTarget ProxyControl::latest_target(std::uint64_t script_number) const {
    return desired_proxy_target(*needs_.config.settings.latest(), needs_.config.get_effective_mixed_port(),
                                needs_.server_port, script_number);
}

// The time differs from all numbers that browsers have seen, also in earlier runs.
ProxyTarget ProxyControl::latest_target_with_new_script() {
    script_is_outdated_ = false;
    auto const now = std::chrono::system_clock::now().time_since_epoch();
    return latest_target(std::chrono::duration_cast<std::chrono::milliseconds>(now).count());
}

bool ProxyControl::is_applied() const {
    auto const written = applied();
    if (!written || *written != latest_target(written->script_number)) return false;
    return !script_is_outdated_ || !std::holds_alternative<Autoproxy>(written->setting);
}

// A value, since the background may carry it out.
struct ProxyControl::Write {
    ProxyTarget target;
    Addresses own_addresses;
    decltype(paused_stores_) paused_stores;  // if none, the proxy is turned on everywhere
    bool has_new_exceptions;
    bool is_guarded;
    bool is_taken_away = false;  // somewhere; known afterwards

    Result<> carry_out(Wait const& wait);

private:
    bool includes(std::string_view store, ProxySetting const& current);
};

ProxyControl::Write ProxyControl::write_of(WriteLock::Held const&, ProxyTarget const& target) const {
    auto const latest = latest_target(0);
    auto const* fixed = std::get_if<Sysproxy>(&target.setting);
    Write write{.target = target,
                .own_addresses = own_addresses_,
                .paused_stores = paused_stores_,
                .has_new_exceptions = !fixed || fixed->bypass != written_bypass_,
                .is_guarded = latest.guard_seconds.has_value()};
    if (write.own_addresses && latest.is_on()) write.own_addresses->push_back(proxy_address(latest.setting));
    return write;
}

bool ProxyControl::Write::includes(std::string_view store, ProxySetting const& current) {
    bool const is_off = std::holds_alternative<ProxyOff>(current);
    bool const is_ours = is_off ? paused_stores && paused_stores->contains(store)
                                : std::ranges::count(*own_addresses, proxy_address(current)) != 0;
    if (is_ours && paused_stores && !target.is_on()) paused_stores->emplace(store);
    is_taken_away |= !is_ours && paused_stores && !is_guarded;
    return is_ours || (is_off && !target.is_on());  // it may not exist yet
}

Result<> ProxyControl::Write::carry_out(Wait const& wait) {
    is_taken_away = false;
    bool const is_everywhere = !own_addresses || (target.is_on() && (!paused_stores || is_guarded));
    ProxyScope scope{.has_exceptions = is_everywhere || has_new_exceptions};
    if (!is_everywhere) scope.includes = std::bind_front(&Write::includes, this);
    auto const written = write_desktop_proxy(target.setting, wait, scope);
    return written ? written : known_as(FaultKind::ProxyNotWritten, written.failure());
}

Result<> ProxyControl::apply(ProxyReach reach, Wait const& wait, FailedOperation operation) {
    Span span("apply");
    span.record("route", "Local");
    auto const held = TRY(write_lock_.lock(wait));
    auto const target = latest_target_with_new_script();
    // The exit may already have cleared the proxy, and wouldn't do so again.
    if (needs_.exiting && target.is_on()) return {};
    auto write = write_of(held, target);
    if (reach == ProxyReach::Everywhere && target.is_on()) write.paused_stores.reset();
    TRY(write_target(held, std::move(write), wait));
    needs_.failures.resolve_operation_failures(operation);
    return {};
}

Result<> ProxyControl::write_target(WriteLock::Held const& held, Write write, Wait const& wait) {
    auto const& target = write.target;
    if (!open_browsers_miss_it_)
        open_browsers_miss_it_ = open_browsers_miss_desktop_proxy(wait).value_or(false);
    bool const guard_was_running = guard_.has_value();
    guard_.reset();
    auto const before = applied();
    if (target.is_on()) cleanup_.prepare(proxy_address(target.setting), wait);
    bool has_changed = false;
    auto const written = retry(write_policy, wait, [&](Attempt& attempt) {
        auto once = write.carry_out(wait);
        if (!once) has_changed |= once.failure().find<ProxySettingsError>()->partial;
        attempt.give_up = !once && is_silent(once.failure());
        return once;
    });
    if (written) {
        set_written(held, write);
        return {};
    }
    desktop_is_silent_ = is_silent(written.failure());
    if (!has_changed) {
        if (!may_be_on_) cleanup_.cancel();
        if (guard_was_running && before && before->is_on()) start_guard(held, *before);
        return written;
    }
    set_applied(held, std::nullopt);
    auto const off = turn_proxy_off(wait);
    own_addresses_ = off ? Addresses(std::in_place) : std::nullopt;
    paused_stores_.reset();
    set_may_be_on(held, !off, off ? SystemProxyState::Off : SystemProxyState::Active);
    if (!off)
        log_warn(category, "failed to force the system proxy off after a partial write: {}",
                 off.failure().full());
    return written.failure().context(SystemProxyPartlyApplied{});
}

void ProxyControl::keep_applying(Wait const& wait) {
    auto const held = write_lock_.lock(wait);
    auto const target = latest_target_with_new_script();
    if (!held || (needs_.exiting && target.is_on())) return;
    guard_.reset();
    set_applied(*held, std::nullopt);
    needs_.run_state.set_system_proxy(SystemProxyState::Off);
    if (target.is_on()) {  // it may be at any time from now on
        auto const address = proxy_address(target.setting);
        cleanup_.prepare(address, wait);
        may_be_on_ = true;
        if (own_addresses_) own_addresses_->push_back(address);
    }
    write_in_background(*held, target);
}

// The lock isn't held during the write, so that it holds up nobody.
void ProxyControl::write_in_background(WriteLock::Held const& held, ProxyTarget const& target) {
    auto const carry_out = [this, write = write_of(held, target)](Wait const& wait) mutable -> Result<> {
        auto const written = write.carry_out(wait);
        if (!written && write.target.is_on() && written.failure().find<ProxySettingsError>()->partial) {
            bool const is_off = turn_proxy_off(wait).ok();
            write.paused_stores.reset();
            auto const held = TRY(write_lock_.lock(wait));
            if (!is_off) own_addresses_ = std::nullopt;
            paused_stores_.reset();
        }
        TRY(written);
        set_written(TRY(write_lock_.lock(wait)), write);
        needs_.failures.resolve_operation_failures(FailedOperation::SystemProxyRestore);
        return {};
    };
    start_guard(held, target, carry_out);
}

Result<> ProxyControl::clear_with_retry(Wait const& wait, FailedOperation operation) {
    auto cleared = retry(write_policy, wait, [&](Attempt& attempt) {
        auto result = clear_inner(wait);
        attempt.give_up = !result && is_silent(result.failure());
        if (!result && !wait.ended() && !attempt.give_up && attempt.index + 1 < write_policy.attempts)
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
    // A desktop that can't even be asked must not keep a core from stopping that it was never pointed at.
    if (!may_be_on_ && desktop_is_silent_) {
        write_in_background(held, ProxyTarget());
        return {};
    }
    auto write = write_of(held, ProxyTarget());
    if (auto const off = write.carry_out(wait); !off) {
        paused_stores_ = write.paused_stores;
        desktop_is_silent_ = is_silent(off.failure());
        write_in_background(held, ProxyTarget());
        if (!may_be_on_) return {};
        return proxy_not_written(off.failure());
    }
    set_written(held, write);
    if (!needs_.exiting) start_guard(held, ProxyTarget());
    return {};
}

Failure proxy_not_written(Failure const& why) {
    return known_as(
        FaultKind::ProxyNotWritten,
        saying(why.full(), why).context(SystemProxyError{SystemProxyErrorKind::SystemCallFailed}));
}

void ProxyControl::set_written(WriteLock::Held const& held, Write const& write) {
    using enum SystemProxyState;
    bool const is_on = write.target.is_on(), is_wanted = latest_target(0).is_on();
    if (auto const* fixed = std::get_if<Sysproxy>(&write.target.setting)) written_bypass_ = fixed->bypass;
    own_addresses_.emplace();
    if (is_on) own_addresses_->push_back(proxy_address(write.target.setting));
    paused_stores_ = write.paused_stores;
    if (is_on) paused_stores_.emplace();
    if (!is_wanted) paused_stores_.reset();
    desktop_is_silent_ = false;
    set_may_be_on(held, is_on, is_wanted && write.is_taken_away ? TakenAway : is_on ? Active : Off);
    set_applied(held, write.target);
    if (is_on && open_browsers_miss_it_ && std::exchange(*open_browsers_miss_it_, false) &&
        needs_.on_missed_by_browsers)
        needs_.on_missed_by_browsers();
}

void ProxyControl::refresh_proxy_guard(Wait const& wait) {
    log_info(category, "Refreshing system proxy guard...");
    auto const held = write_lock_.lock(wait);
    if (!held) return;
    guard_.reset();
    auto const target = applied().value_or(ProxyTarget());
    if (!target.is_on()) {
        log_info(category, "System proxy is disabled.");
    } else if (!target.guard_seconds) {
        log_info(category, "System proxy guard is disabled.");
    } else {
        log_info(category, "Updating system proxy with duration: {} seconds", *target.guard_seconds);
        log_info(category, "Starting system proxy guard...");
    }
    start_guard(*held, target);  // which may only watch
    needs_.failures.resolve_guard_failures();
}

void ProxyControl::start_guard(WriteLock::Held const&, ProxyTarget const& target,
                               std::function<Result<>(Wait const&)> unfinished_write) {
    bool const repairs = target.guard_seconds.has_value();
    guard_.emplace(ProxyGuard::Needs{
        .expected = target.setting,
        .interval = target.guard_interval(),
        .repairs = repairs,
        .on_checked =
            [this, repairs](bool holds) {
                using enum SystemProxyState;
                desktop_is_silent_ = false;
                needs_.run_state.set_system_proxy(holds ? Active : repairs ? Off : TakenAway);
            },
        .on_change = [this] { needs_.run_state.publish_run_state(); },
        .unfinished_write = std::move(unfinished_write)});
}

Result<DesktopProxy> ProxyControl::current(Wait const& wait) {
    auto const written_bypass = [&]() -> Result<std::string> {
        auto const held = TRY(write_lock_.lock(wait));
        return written_bypass_;
    };
    auto const written = TRY(written_bypass());
    auto desktop = TRY(read_desktop_proxy(wait));
    if (bypass_entries(desktop.fixed.bypass) == bypass_entries(written)) desktop.fixed.bypass = written;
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

void ProxyControl::set_may_be_on(WriteLock::Held const&, bool may_be_on, SystemProxyState state) {
    may_be_on_ = may_be_on;
    if (!may_be_on) cleanup_.cancel();
    needs_.run_state.set_system_proxy(state);
}

}  // namespace tolmo
