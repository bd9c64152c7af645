#include "core/manager/tun_watch.h"

#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-task/retry.h"
#include "config/config.h"
#include "core/runstate/run_state.h"
#include "corelink/mihomo.h"
#include "platform/network.h"

namespace tolmo {

using namespace std::chrono_literals;

TunWatch::TunWatch(Needs needs)
    : needs_(std::move(needs)), thread_("tun-watch", [this](Wait const& wait) {
          auto changes = NetworkChanges::follow();
          if (!changes) return log_failure(LogCategory::Core, changes.failure());
          while (changes->wait_for_next(wait)) look(wait);
      }) {}

void TunWatch::look(Wait const& wait) {
    auto& run_state = needs_.run_state;
    // The service starts a core that has ended again, and a reload replaces the device.
    bool const is_settled = retry_until_done({.attempts = 20, .delay = 100ms}, wait, [&] {
        if (!is_wanted()) return true;
        auto const has_tun = core_has_tun(wait);
        if (has_tun == false) {
            run_state.set_tun_active(false);
            needs_.check_service(wait);
        }
        return has_tun == true;
    });
    if (!is_settled && !wait.ended()) return needs_.on_lost();
    if (!is_wanted() || run_state.snapshot_run_state().is_tun_active) return;
    // Not amid a change, which may be about to take the device away.
    auto const change = needs_.config.begin_change(wait, ChangeKind::Settings);
    if (change && is_wanted()) run_state.set_tun_active(core_has_tun(wait) == true);
}

bool TunWatch::is_wanted() const {
    return needs_.config.settings.data()->enable_tun_mode == true &&
           needs_.run_state.get_running_mode() != RunningMode::NotRunning;
}

// Nothing if the core is too busy to answer.
std::optional<bool> TunWatch::core_has_tun(Wait const& wait) const {
    Wait const soon(wait, 1s);
    auto const open = needs_.core.get_open_listeners(soon);
    if (soon.ended()) return std::nullopt;
    return open && open->tun;
}

}  // namespace tolmo
