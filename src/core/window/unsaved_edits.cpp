#include "core/window/unsaved_edits.h"

#include "brask-tolmo-logging/log.h"
#include "core/notify/page_events.h"

namespace tolmo {

using namespace std::chrono_literals;

void UnsavedEdits::mark(bool exist) {
    exist_ = exist;
    ++marks_;
}

bool UnsavedEdits::page_asks_first(Leaving leaving, Wait const& wait) {
    if (!exist_) return false;
    auto const earlier = marks_.load();
    windows_.show_main_window();
    events_.emit_tolmo_event<&TolmoEventPayloads::leave_wanted>(leaving);
    // A page that has crashed comes back without the edits, and says so too.
    Wait const response(wait, 5s);
    while (marks_ == earlier && sleep_for(20ms, response)) continue;
    if (marks_ == earlier) {
        log_warn(LogCategory::Window, "The page doesn't respond, so its unsaved edits are given up");
        return false;
    }
    return exist_;
}

}  // namespace tolmo
