#include "core/proxy_control/proxy_guard.h"

#include <algorithm>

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

Result<ProxySetting> read_setting_in_use(Wait const& wait) { return TRY(read_desktop_proxy(wait)).in_use(); }

// Returns whether the desktop has the setting now. Nothing if it can't be read, and for ProxyOff.
std::optional<bool> check(ProxySetting const& expected, bool repairs, Wait const& wait) {
    if (std::holds_alternative<ProxyOff>(expected)) return std::nullopt;
    auto const [type, prose, expected_text] = wording_of(expected);
    log_event(LogLevel::Debug, target, "GuardMonitor checking {}: {}", type, expected_text);
    auto const matches = desktop_proxy_matches(expected, wait);
    if (wait.ended()) return std::nullopt;
    if (!matches) {
        log_event(LogLevel::Error, target, "Failed to read {}: {}", prose, error_text(matches.failure()));
        return std::nullopt;
    }
    if (*matches) return true;
    if (!repairs) {  // other exceptions don't take it away
        auto const leads_there = desktop_proxy_matches(expected, wait, /*has_exceptions=*/false);
        return leads_there ? std::optional(*leads_there) : std::nullopt;
    }

    if (log_enabled(LogLevel::Debug))
        log_event(LogLevel::Debug, target, "{} settings do not match! Expected: {}, Actual: {}", type,
                  expected_text, actual_text(expected, wait));
    log_event(LogLevel::Debug, target, "Resetting {} to: {}", type, expected_text);
    auto const written = write_desktop_proxy(expected, wait);
    if (!written && !wait.ended())
        log_event(LogLevel::Error, target, "Failed to set {}: {}", prose, error_text(written.failure()));
    return written.ok();
}

void finish_write(std::function<Result<>(Wait const&)> const& write, Wait const& wait) {
    constexpr Duration first_pause = std::chrono::seconds(1), longest_pause = std::chrono::minutes(1);
    for (auto pause = first_pause; sleep_for(pause, wait); pause = std::min(pause * 2, longest_pause)) {
        auto const written = write(wait);
        if (written || wait.ended()) return;
        log_event(LogLevel::Error, target, "The desktop still refuses its proxy setting: {}",
                  error_text(written.failure()));
    }
}

// Returns whether the setting may have changed before `wait` has ended.
bool wait_for_change(Result<FileChanges>& changes, Wait const& wait) {
    constexpr auto until_written = std::chrono::milliseconds(200);  // it has several keys
    if (changes) return changes->wait_for_next(wait) && sleep_for(until_written, wait);
    return sleep_for(Duration::max(), wait);
}

void guard_loop(ProxyGuard::Needs const& needs, Wait const& wait) {
    log_event(LogLevel::Debug, target, "GuardMonitor started with interval: {}s",
              needs.interval / std::chrono::seconds(1));
    if (needs.unfinished_write) finish_write(needs.unfinished_write, wait);
    bool const is_on = !std::holds_alternative<ProxyOff>(needs.expected);
    // To which the desktop sends clients. While ours is off, it may have another program's proxy.
    auto last_address = is_on ? std::optional(proxy_address(needs.expected)) : std::nullopt;
    auto const look = [&](bool repairs) {
        auto const holds = check(needs.expected, repairs, wait);
        if (holds && !wait.ended()) needs.on_checked(*holds);
        auto const desktop = holds == true ? Result<ProxySetting>(needs.expected) : read_setting_in_use(wait);
        if (!desktop || wait.ended()) return;
        auto const address = proxy_address(*desktop);
        if (std::exchange(last_address, address) != address) needs.on_change();
    };
    auto changes = follow_desktop_proxy();
    while (!wait.ended()) {
        Wait const next_check(wait, is_on ? needs.interval : Duration::max());  // from before the check on
        if (is_on) look(needs.repairs);
        while (wait_for_change(changes, next_check)) look(false);
    }
    log_event(LogLevel::Debug, target, "GuardMonitor received stop notification.");
}

}  // namespace

ProxyGuard::ProxyGuard(Needs needs) {
    auto const wording = wording_of(needs.expected);
    log_event(LogLevel::Debug, target, "Setting guard_type: {}({})", wording.type, wording.expected);
    log_event(LogLevel::Debug, target, "Setting interval: {}s", needs.interval / std::chrono::seconds(1));
    log_event(LogLevel::Debug, target, "Starting GuardMonitor...");
    loop_.emplace("proxy-guard", [needs = std::move(needs)](Wait const& wait) { guard_loop(needs, wait); });
    log_event(LogLevel::Debug, target, "GuardMonitor spawned successfully.");
}

ProxyGuard::~ProxyGuard() {
    log_event(LogLevel::Debug, target, "Stopping GuardMonitor...");
    loop_.reset();
    log_event(LogLevel::Debug, target, "GuardMonitor has been stopped.");
}

}  // namespace tolmo
