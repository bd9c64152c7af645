// Subscriptions are refreshed once a day at most. Older versions allowed shorter intervals: the first start
// raises them, once; what the user sets afterwards stays.
#pragma once

#include "config/config.h"

namespace tolmo {

Result<> migrate_profile_update_intervals(Config& config, Wait const& wait);

}  // namespace tolmo
