#include "core/proxy_control/proxy_guard.h"

#include "tracing-marlow/event.h"

namespace tolmo {

namespace {

constexpr std::string_view target = "sysrelay::guard";

// What a check's log lines call the setting.
struct Wording {
    std::string_view type, prose;
    std::string expected;
};

Wording wording_of(ProxySetting const& setting) {
    if (auto const* pac = std::get_if<Autoproxy>(&setting))
        return {"Autoproxy", "auto proxy", debug_text(*pac)};
    auto const* fixed = std::get_if<Sysproxy>(&setting);
    return {"Sysproxy", "system proxy", debug_text(fixed ? *fixed : Sysproxy{.enable = false})};
}

// The diagnostic form. Every failure here is that of one of the desktop's tools.
std::string error_text(Failure const& failure) { return fmt::format("SystemCall({:?})", failure.full()); }

std::string actual_text(ProxySetting const& expected, Wait const& wait) {
    auto actual = read_desktop_proxy(wait).value_or({});
    return std::holds_alternative<Autoproxy>(expected) ? debug_text(actual.pac) : debug_text(actual.fixed);
}

void check(ProxySetting const& expected, Wait const& wait) {
    auto const [type, prose, expected_text] = wording_of(expected);
    log_event(LogLevel::Debug, target, "GuardMonitor checking {}: {}", type, expected_text);
    auto const matches = desktop_proxy_matches(expected, wait);
    if (wait.ended() || (matches && *matches)) return;
    if (!matches)
        return log_event(LogLevel::Error, target, "Failed to read {}: {}", prose,
                         error_text(matches.failure()));

    if (log_enabled(LogLevel::Debug))
        log_event(LogLevel::Debug, target, "{} settings do not match! Expected: {}, Actual: {}", type,
                  expected_text, actual_text(expected, wait));
    log_event(LogLevel::Debug, target, "Resetting {} to: {}", type, expected_text);
    if (auto written = write_desktop_proxy(expected, wait); !written && !wait.ended())
        log_event(LogLevel::Error, target, "Failed to set {}: {}", prose, error_text(written.failure()));
}

void guard_loop(ProxySetting const& expected, Duration interval, Wait const& wait) {
    log_event(LogLevel::Debug, target, "GuardMonitor started with interval: {}s",
              interval / std::chrono::seconds(1));
    while (!wait.ended()) {
        Wait const next_check(wait, interval);  // counts from before the check
        check(expected, wait);
        sleep_for(Duration::max(), next_check);
    }
    log_event(LogLevel::Debug, target, "GuardMonitor received stop notification.");
}

}  // namespace

ProxyGuard::ProxyGuard(ProxySetting expected, Duration interval) {
    auto const wording = wording_of(expected);
    log_event(LogLevel::Debug, target, "Setting guard_type: {}({})", wording.type, wording.expected);
    log_event(LogLevel::Debug, target, "Setting interval: {}s", interval / std::chrono::seconds(1));
    log_event(LogLevel::Debug, target, "Starting GuardMonitor...");
    loop_.emplace("proxy-guard", [expected = std::move(expected), interval](Wait const& wait) {
        guard_loop(expected, interval, wait);
    });
    log_event(LogLevel::Debug, target, "GuardMonitor spawned successfully.");
}

ProxyGuard::~ProxyGuard() {
    log_event(LogLevel::Debug, target, "Stopping GuardMonitor...");
    loop_.reset();
    log_event(LogLevel::Debug, target, "GuardMonitor has been stopped.");
}

}  // namespace tolmo
