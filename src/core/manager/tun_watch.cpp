#include "core/manager/tun_watch.h"

#include <utility>

#include "brask-tolmo-logging/log.h"
#include "brask-tolmo-task/retry.h"
#include "config/config.h"
#include "core/runstate/run_state.h"
#include "corelink/mihomo.h"
#include "platform/network.h"

namespace tolmo {

using namespace std::chrono_literals;

namespace {
constexpr Duration report_pause = 1min;
}

TunWatch::TunWatch(Needs needs)
    : needs_(std::move(needs)), thread_("tun-watch", [this](Wait const& wait) {
          auto changes = NetworkChanges::follow();
          if (!changes) return log_failure(LogCategory::Core, changes.failure());
          while (!wait.ended()) {
              Wait const until_report(wait, report_is_due_ ? report_pause : Duration::max());
              if (changes->wait_for_next(until_report) || until_report.timed_out()) look(wait);
          }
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
    report_is_due_ = !is_settled && !wait.ended();
    if (report_is_due_) return report_loss();
    // The core reports a device only some time after the kernel.
    if (!is_wanted() && core_runs() && sleep_for(500ms, wait) && core_has_tun(wait) == true)
        return needs_.on_unwanted();
    was_back_ = true;
    if (!is_wanted() || run_state.snapshot_run_state().is_tun_active) return;
    // Not amid a change, which may be about to take the device away.
    auto const change = needs_.config.begin_change(wait, ChangeKind::Settings);
    if (change && is_wanted()) run_state.set_tun_active(core_has_tun(wait) == true);
}

// Each report costs a new core, which cuts all connections. One that didn't help is tried again after a minute; and where
// another program takes TUN away again and again, it comes back only twice a minute. In between it is shown as off.
void TunWatch::report_loss() {
    auto const now = Clock::now();
    auto const& recent = was_back_ ? report_before_ : last_report_;
    if (recent && now - *recent < report_pause) return;
    report_before_ = std::exchange(last_report_, now);
    report_is_due_ = was_back_ = false;
    needs_.on_lost();
}

bool TunWatch::is_wanted() const {
    return needs_.config.settings.data()->enable_tun_mode == true && core_runs();
}

bool TunWatch::core_runs() const { return needs_.run_state.get_running_mode() != RunningMode::NotRunning; }

// Nothing if the core is too busy to answer.
std::optional<bool> TunWatch::core_has_tun(Wait const& wait) const {
    Wait const soon(wait, 1s);
    auto const open = needs_.core.get_open_listeners(soon);
    if (soon.ended()) return std::nullopt;
    return open && open->tun;
}

}  // namespace tolmo
