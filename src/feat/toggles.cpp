#include "feat/toggles.h"

#include "brask-tolmo-logging/log.h"
#include "core/notify/pending_failures.h"
#include "core/outage_notices.h"
#include "corelink/mihomo.h"
#include "feat/config_patcher.h"

namespace tolmo {

namespace {
constexpr auto category = LogCategory::ProxMode;
}

std::optional<bool> Toggles::toggle_system_proxy(Wait const& wait) {
    auto const settings = needs_.config.settings.data();
    if (value_of<&ITolmo::enable_system_proxy>(*settings) &&
        value_of<&ITolmo::auto_close_connection>(*settings))
        if (auto closed = needs_.core.close_all_connections(wait); !closed)
            log_error(category, "toggle system proxy: failed to close all connections: {}",
                      closed.failure().message());

    auto const toggled = needs_.patcher.toggle(&ITolmo::enable_system_proxy, wait);
    if (toggled) return *toggled;
    log_error(category, "toggle system proxy failed: {}", toggled.failure().message());
    bool const is_on = value_of<&ITolmo::enable_system_proxy>(*needs_.config.settings.data());
    needs_.failures.record_proxy_failure(
        is_on ? FailedOperation::SystemProxyDisable : FailedOperation::SystemProxyEnable, toggled.failure());
    needs_.outages.on_action_failed({DesktopNotice::SystemProxyFailed});
    return std::nullopt;
}

std::optional<bool> Toggles::toggle_tun_mode(Wait const& wait) {
    auto const toggled = needs_.patcher.toggle(&ITolmo::enable_tun_mode, wait);
    if (!toggled) {
        log_error(category, "toggle tun mode failed: {}", toggled.failure().message());
        needs_.events.post_notice(NoticeStatus::SetConfigError, toggled.failure());
        needs_.outages.on_action_failed({DesktopNotice::TunModeFailed});
        return std::nullopt;
    }
    bool const is_on = value_of<&ITolmo::enable_tun_mode>(*needs_.config.settings.data());
    return is_on == *toggled ? std::optional(is_on) : std::nullopt;
}

}  // namespace tolmo
