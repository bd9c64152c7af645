// TUN mode is turned off where it can't work, so that the switch tells the truth.
#pragma once

#include "config/config.h"
#include "core/runstate/health.h"

namespace tolmo {

class PageEvents;

inline bool tun_must_be_turned_off(ITolmo const& settings, RunStateSnapshot const& state) {
    return settings.enable_tun_mode.value_or(false) && state.tun_cannot_work();
}

// Only the setting, before a core starts. It stays off in memory even if the file can't be saved.
Result<> turn_off_tun_mode_setting(ConfigChangeLock::Held const& held, Config& config, PageEvents& events);

}  // namespace tolmo
