#include "feat/tun_setting.h"

#include "core/notify/page_events.h"

namespace tolmo {

Result<> turn_off_tun_mode_setting(ConfigChangeLock::Held const& held, Config& config, PageEvents& events) {
    TRY(config.change_settings(held, [](ITolmo& settings) { settings.enable_tun_mode = false; }));
    events.announce_refresh(TolmoEvent::RefreshTolmo);
    return {};
}

}  // namespace tolmo
