#include "feat/tun_setting.h"

#include "core/notify/page_events.h"

namespace tolmo {

Result<> turn_off_tun_mode_setting(ConfigChangeLock::Held const&, Config& config, PageEvents& events) {
    config.settings.draft_mut([](ITolmo& draft) { draft.enable_tun_mode = false; });
    config.settings.apply();
    TRY(save_settings(*config.settings.data()));
    events.announce_refresh(TolmoEvent::RefreshTolmo);
    return {};
}

}  // namespace tolmo
