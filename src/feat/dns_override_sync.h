// After every build of the runtime configuration, makes the current profile's entry in the settings say whether
// the user's own DNS settings really took part.
#pragma once

#include "brask-tolmo-task/triggered_task.h"
#include "config/config.h"
#include "core/notify/pending_notices.h"

namespace tolmo {

class DnsOverrideSync {
public:
    DnsOverrideSync(Config& config, PageEvents& events, PendingNotices& notices);

    // Synchronises soon, on a thread of its own. Call it at the end of every change of the configuration.
    void trigger() { task_.trigger(); }

    Result<> sync_dns_override(Wait const& wait);

private:
    Config& config_;
    PageEvents& events_;
    PendingNotices& notices_;
    TriggeredTask task_;
};

}  // namespace tolmo
