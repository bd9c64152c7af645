// Turns the TUN setting off where TUN mode can't work, so that the page's switch shows what the core does.
//
//     if (tun_must_be_turned_off(*config.settings.latest(), run_state.snapshot_run_state()))
//         TRY(turn_off_tun_mode_setting(held, config, events));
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
