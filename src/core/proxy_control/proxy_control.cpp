#include "core/proxy_control/proxy_control.h"

#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-service-ipc/records.h"
#include "brask-tolmo-task/retry.h"
#include "config/config.h"
#include "core/notify/pending_failures.h"
#include "ipc/system_proxy_error.h"
#include "sysrelay/bypass.h"
#include "tracing-marlow/span.h"

namespace tolmo {

namespace {

constexpr auto category = LogCategory::Core;
constexpr RetryPolicy clear_policy{.attempts = 3, .delay = std::chrono::milliseconds(100)};

Result<> turn_proxy_off(Wait const& wait) {
    auto written = write_desktop_proxy(ProxyOff{}, wait);
    if (!written) log_warn(category, "failed to turn the global proxy off: {}", written.failure().full());
    return written;
}

}  // namespace

ProxyControl::ProxyControl(Needs needs)
    : needs_(needs),
      service_guard_(
          "service-proxy-guard",
          [this](auto const& request, Wait const& wait) { service_proxy_guard_task(request, wait); },
          [](auto const& request) {
              log_error(category, "service proxy guard panicked (generation {})", request.generation);
          }) {}

Result<> ProxyControl::apply(Wait const& wait, FailedOperation operation) {
    Span span("apply");
    span.record("route", "Local");
    auto const held = TRY(write_lock_.lock(wait));
    auto const target = desired_proxy_target(*needs_.config.settings.latest(),
                                             needs_.config.get_effective_mixed_port(), needs_.server_port);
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
    auto const written = write_desktop_proxy(target.setting, wait);
    if (written) {
        may_be_on_ = target.is_on();
        if (auto const* fixed = std::get_if<Sysproxy>(&target.setting)) written_bypass_ = fixed->bypass;
        set_applied(held, target);
        return {};
    }
    if (!written.failure().find<ProxySettingsError>()->partial) {
        if (guard_was_running) start_guard(held);
        return written;
    }
    set_applied(held, {});
    auto const off = turn_proxy_off(wait);
    may_be_on_ = !off;
    if (!off)
        log_warn(category, "failed to force the system proxy off after a partial write: {}",
                 off.failure().full());
    return written.failure().context(SystemProxyPartlyApplied{});
}

Result<> ProxyControl::clear_with_retry(Wait const& wait, FailedOperation operation) {
    auto cleared = retry(clear_policy, wait, [&](Attempt& attempt) {
        auto result = clear_inner(wait);
        if (!result && !wait.ended() && attempt.index + 1 < clear_policy.attempts)
            log_warn(category, "clearing the system proxy failed (attempt {}/{}); retrying: {}",
                     attempt.index + 1, clear_policy.attempts, result.failure().full());
        return result;
    });
    if (auto const* error = cleared ? nullptr : cleared.failure().find<SystemProxyError>())
        needs_.failures.record_pending_failure(operation, std::string(error->code()),
                                               cleared.failure().full());
    return cleared;
}

Result<> ProxyControl::clear_inner(Wait const& wait) {
    Span span("clear_inner");
    span.record("route", "Local");
    service_guard_.set(std::nullopt);
    auto const held = TRY(write_lock_.lock(wait));
    guard_.reset();
    set_applied(held, {});  // so that a late refresh starts no guard
    auto const off = turn_proxy_off(wait);
    if (!off) return off.failure().context(SystemProxyError{SystemProxyErrorKind::SystemCallFailed});
    may_be_on_ = false;
    return {};
}

bool ProxyControl::stop_guard_exclusive(Wait const& wait) {
    service_guard_.set(std::nullopt);
    auto const no_service_step = operation_lock_.lock(wait);
    auto const held = write_lock_.lock(wait);
    if (held) guard_.reset();
    return no_service_step && held;
}

void ProxyControl::refresh_proxy_guard(Wait const& wait) {
    stop_guard_exclusive(wait);
    log_info(category, "Refreshing system proxy guard...");
    auto const held = write_lock_.lock(wait);
    if (!held) return;
    if (auto const target = applied(); !target.is_on()) {
        log_info(category, "System proxy is disabled.");
    } else if (!target.guard_seconds) {
        log_info(category, "System proxy guard is disabled.");
    } else {
        log_info(category, "Updating system proxy with duration: {} seconds", *target.guard_seconds);
        log_info(category, "Starting system proxy guard...");
        start_guard(*held);
    }
    needs_.failures.resolve_guard_failures();
}

void ProxyControl::start_guard(WriteLock::Held const&) {
    if (auto const target = applied(); target.guard_seconds)
        guard_.emplace(target.setting, target.guard_interval());
}

void ProxyControl::install_service_guard(Send send) {
    if (auto target = applied(); target.guard_seconds)
        service_guard_.set(
            ServiceGuardRequest{std::move(target), std::move(send), ++service_guard_generation_});
}

void ProxyControl::service_proxy_guard_task(ServiceGuardRequest const& request, Wait const& wait) {
    while (sleep_for(request.target.guard_interval(), wait))
        if (auto repaired = repair_through_service(request, wait); !repaired && !wait.ended())
            log_warn(category, "service proxy guard could not restore the system proxy: {}",
                     repaired.failure().full());
}

Result<> ProxyControl::repair_through_service(ServiceGuardRequest const& request, Wait const& wait) {
    auto const held = TRY(operation_lock_.lock(wait));
    if (TRY(desktop_proxy_matches(request.target.setting, wait)) || wait.ended()) return {};
    return request.send(TRY(service_proxy_request(request.target.setting)), wait);
}

Result<DesktopProxy> ProxyControl::current(Wait const& wait) {
    auto const held = TRY(write_lock_.lock(wait));
    auto desktop = TRY(read_desktop_proxy(wait));
    if (bypass_entries(desktop.fixed.bypass) == bypass_entries(written_bypass_))
        desktop.fixed.bypass = written_bypass_;
    return desktop;
}

ProxyTarget ProxyControl::applied() const {
    std::lock_guard guard(mutex_);
    return applied_;
}

void ProxyControl::set_applied(WriteLock::Held const&, ProxyTarget target) {
    std::lock_guard guard(mutex_);
    applied_ = std::move(target);
}

}  // namespace tolmo
