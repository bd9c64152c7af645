#include "feat/toggles.h"

#include "brask-tolmo-logging/log.h"
#include "core/notify/desktop_notice.h"
#include "core/notify/pending_failures.h"
#include "corelink/mihomo.h"
#include "feat/config_patch.h"
#include "ipc/system_proxy_error.h"

namespace tolmo {

namespace {
constexpr auto category = LogCategory::ProxMode;
}

std::optional<bool> Toggles::toggle_system_proxy(Wait const& wait) {
    auto const settings = needs_.config.settings.latest();
    bool const was_on = settings->enable_system_proxy.value_or(false);
    if (was_on && settings->auto_close_connection.value_or(false))
        if (auto closed = needs_.core.close_all_connections(wait); !closed)
            log_error(category, "toggle system proxy: failed to close all connections: {}",
                      closed.failure().message());

    auto const patched = needs_.patcher.patch_tolmo({.enable_system_proxy = !was_on}, wait);
    if (patched) return !was_on;
    log_error(category, "toggle system proxy failed: {}", patched.failure().message());
    auto const* error = patched.failure().find<SystemProxyError>();
    if (error && needs_.failures.has_pending_failure(error->code()))
        notify_if_page_is_hidden(needs_.shell, DesktopNotice::SystemProxyFailed);
    return std::nullopt;
}

bool Toggles::toggle_tun_mode(Wait const& wait) {
    auto is_on = [&] { return needs_.config.settings.latest()->enable_tun_mode.value_or(false); };
    bool const was_on = is_on();
    if (auto patched = needs_.patcher.patch_tolmo({.enable_tun_mode = !was_on}, wait); !patched) {
        log_error(category, "toggle tun mode failed: {}", patched.failure().message());
        return was_on;
    }
    needs_.events.announce_refresh(TolmoEvent::RefreshTolmo);
    return is_on();
}

}  // namespace tolmo
