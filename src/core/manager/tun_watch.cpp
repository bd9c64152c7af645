#include "core/manager/tun_watch.h"

#include <utility>

#include "brask-tolmo-logging/log.h"
#include "config/config.h"
#include "core/manager/reconciler.h"
#include "core/notify/page_events.h"
#include "core/runstate/run_state.h"
#include "core/service/owner_watch.h"
#include "corelink/mihomo.h"
#include "platform/network.h"

namespace tolmo {

using namespace std::chrono_literals;

namespace {
constexpr Duration report_pause = 1min;
constexpr Duration tell_after = 5s;     // a new core takes one
constexpr Duration confirm_after = 1s;  // the core's report follows the kernel's, sometimes by a second
}  // namespace

TunWatch::TunWatch(Needs needs)
    : needs_(needs), thread_("tun-watch", [this](Wait const& wait) {
          auto changes = NetworkChanges::follow();
          if (!changes) return log_failure(LogCategory::Core, changes.failure());
          bool has_changed = false;
          while (!wait.ended()) {
              bool const was_lost = is_lost_;
              auto const next_look = is_told_                     ? report_pause
                                     : was_lost || got_no_answer_ ? tell_after
                                     : has_changed                ? confirm_after
                                                                  : Duration::max();
              Wait const pause(wait, next_look);
              has_changed = changes->wait_for_next(pause);
              if (has_changed || pause.timed_out()) look(wait);
              if (was_lost && is_lost_ && !has_changed && !std::exchange(is_told_, true))
                  needs_.events.notify_if_page_is_hidden({DesktopNotice::TunModeLost});
              is_told_ &= is_lost_;
          }
      }) {}

void TunWatch::look(Wait const& wait) {
    bool const was_lost = std::exchange(is_lost_, false);
    got_no_answer_ = false;
    if (!is_wanted()) {
        // Another program may have switched it on, or a change is about to do so. The core reports a device only some
        // time after the kernel.
        if (!core_runs() || !sleep_for(500ms, wait) || is_wanted()) return;
        auto const works = tun_works(wait);
        if (works == true) needs_.reconciler.look_at_core();
        got_no_answer_ = !works;
        return;
    }
    if (tun_works(wait) == false) {
        show_as_off();
        needs_.owner_watch.check_service(wait);  // it may have ended together with the core
    }
    // A change may be what has taken the device away. One that takes long doesn't hide that another VPN has the traffic now.
    for (int times_lost = 0; !wait.ended() && !needs_.config.begin_change(Wait(wait, 1s));) {
        times_lost = tun_works(wait) == false ? times_lost + 1 : 0;
        if (times_lost == 2) show_as_off();
    }
    auto const tun = needs_.core.wait_for_tun(wait);
    if (!is_wanted() || wait.ended()) return;
    if (!tun) {  // it may have its device or not
        is_lost_ = was_lost;
        got_no_answer_ = true;
    } else if (tun != corelink::TunState::Working) {
        show_as_off();
        is_lost_ = true;
        if (tun == corelink::TunState::Missing) report_loss();
    } else if (!needs_.run_state.snapshot_run_state().tun_active) {
        auto const change =
            needs_.config.begin_change(wait);  // so that none is about to take the device away
        if (change && is_wanted()) needs_.run_state.set_tun_active(tun_works(wait) == true);
    }
}

void TunWatch::show_as_off() {
    was_back_ |= needs_.run_state.snapshot_run_state().tun_active;
    needs_.run_state.set_tun_active(false);
}

// Each report costs a new core, which cuts all connections. One that didn't help is tried again after a minute; and where
// another program takes TUN away again and again, it comes back only twice a minute. In between it is shown as off.
void TunWatch::report_loss() {
    auto const now = Clock::now();
    auto const& recent = was_back_ ? report_before_ : last_report_;
    if (recent && now - *recent < report_pause) return;
    report_before_ = std::exchange(last_report_, now);
    was_back_ = false;
    needs_.reconciler.replace_lost_core();
}

bool TunWatch::is_wanted() const {
    return value_of<&ITolmo::enable_tun_mode>(*needs_.config.settings.data()) && core_runs();
}

bool TunWatch::core_runs() const { return needs_.run_state.get_running_mode() != RunningMode::NotRunning; }

std::optional<bool> TunWatch::tun_works(Wait const& wait) const {
    Wait const soon(wait, 1s);
    auto const open = needs_.core.get_open_listeners(soon);
    if (soon.ended()) return std::nullopt;
    return open && open->tun == corelink::TunState::Working;
}

}  // namespace tolmo
