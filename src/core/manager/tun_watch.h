// Follows the core's TUN device, and the routing rules and routes that lead there, while nothing is being changed. They
// can go at any time, with a killed core or service or by another program's hand, and from then on all traffic leaves
// directly. So the run state shows that at once. What doesn't come back by itself is reported. Another program's VPN can
// also have the traffic; then TUN only shows as off until that ends.
//
//     TunWatch tun_watch{{config, run_state, core, events, owner_watch, reconciler}};
#pragma once

#include <optional>

#include "base/threads.h"

namespace tolmo {

class Config;
class OwnerWatch;
class PageEvents;
class Reconciler;
class RunState;
namespace corelink {
class Mihomo;
}

class TunWatch {
public:
    struct Needs {
        Config& config;
        RunState& run_state;
        corelink::Mihomo const& core;
        PageEvents& events;
        OwnerWatch& owner_watch;
        Reconciler& reconciler;
    };
    explicit TunWatch(Needs needs);

private:
    void look(Wait const& wait);
    bool is_wanted() const;
    bool core_runs() const;
    // Nothing if the core is too busy to answer.
    std::optional<bool> tun_works(Wait const& wait) const;
    void show_as_off();
    void report_loss();

    Needs const needs_;
    std::optional<Instant> last_report_, report_before_;
    bool was_back_ = false;  // since the last report
    bool is_lost_ = false, is_told_ = false;
    bool got_no_answer_ = false;  // at the latest look
    LoopThread thread_;
};

}  // namespace tolmo
