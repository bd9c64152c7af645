#include "feat/toggles.h"

#include "brask-tolmo-logging/log.h"
#include "core/notify/desktop_notice.h"
#include "corelink/mihomo.h"
#include "feat/config_patch.h"

namespace tolmo {

namespace {
constexpr auto category = LogCategory::ProxMode;
}

std::optional<bool> Toggles::toggle_system_proxy(Wait const& wait) {
    auto const settings = needs_.config.settings.data();
    if (settings->enable_system_proxy == true && settings->auto_close_connection.value_or(false))
        if (auto closed = needs_.core.close_all_connections(wait); !closed)
            log_error(category, "toggle system proxy: failed to close all connections: {}",
                      closed.failure().message());

    auto const toggled = needs_.patcher.toggle(&ITolmo::enable_system_proxy, wait);
    if (toggled) return *toggled;
    log_error(category, "toggle system proxy failed: {}", toggled.failure().message());
    notify_if_page_is_hidden(needs_.shell, DesktopNotice::SystemProxyFailed);
    return std::nullopt;
}

std::optional<bool> Toggles::toggle_tun_mode(Wait const& wait) {
    auto const toggled = needs_.patcher.toggle(&ITolmo::enable_tun_mode, wait);
    if (!toggled) {
        log_error(category, "toggle tun mode failed: {}", toggled.failure().message());
        return std::nullopt;
    }
    return needs_.config.settings.data()->enable_tun_mode.value_or(false);
}

}  // namespace tolmo
