#include "feat/toggles.h"

#include "brask-tolmo-logging/log.h"
#include "core/notify/pending_failures.h"
#include "core/outage_notices.h"
#include "core/runstate/run_state.h"
#include "corelink/mihomo.h"
#include "feat/config_patcher.h"

namespace tolmo {

namespace {
constexpr auto category = LogCategory::ProxMode;
}

std::optional<bool> Toggles::toggle_system_proxy(Wait const& wait) {
    auto const is_on = [&] {
        return system_proxy_is_on(*needs_.config.settings.data(),
                                  needs_.run_state.snapshot_run_state().view());
    };
    bool const was_on = is_on();
    if (was_on && value_of<&ITolmo::auto_close_connection>(*needs_.config.settings.data()))
        if (auto closed = needs_.core.close_all_connections(wait); !closed)
            log_error(category, "toggle system proxy: failed to close all connections: {}",
                      closed.failure().message());

    auto const toggled = needs_.patcher.toggle(&ITolmo::enable_system_proxy, is_on, wait);
    if (toggled) return *toggled;
    log_error(category, "toggle system proxy failed: {}", toggled.failure().message());
    needs_.failures.record_proxy_failure(
        was_on ? FailedOperation::SystemProxyDisable : FailedOperation::SystemProxyEnable, toggled.failure());
    needs_.outages.on_action_failed({DesktopNotice::SystemProxyFailed});
    return std::nullopt;
}

std::optional<bool> Toggles::toggle_tun_mode(Wait const& wait) {
    auto const is_switched_on = [&] {
        return value_of<&ITolmo::enable_tun_mode>(*needs_.config.settings.data());
    };
    auto const toggled = needs_.patcher.toggle(&ITolmo::enable_tun_mode, is_switched_on, wait);
    if (!toggled) {
        log_error(category, "toggle tun mode failed: {}", toggled.failure().message());
        needs_.events.post_notice(NoticeStatus::SetConfigError, toggled.failure());
        needs_.outages.on_action_failed({DesktopNotice::TunModeFailed});
        return std::nullopt;
    }
    bool const is_on = is_switched_on();
    return is_on == *toggled ? std::optional(is_on) : std::nullopt;
}

}  // namespace tolmo
