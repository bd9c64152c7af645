// Applying the merge documents and scripts of the user to a configuration.
#pragma once

#include <set>

#include "brask-tolmo-config-render/chain_item.h"
#include "brask-tolmo-config-render/guard.h"
#include "brask-tolmo-profile-script/profile_script.h"

namespace tolmo {

struct ItemContext {
    std::string const& profile_name;
    GuardedKeys const& guard;
    Wait const& wait;  // for scripts
};

// Applies first the merge document, then the script; an item of another type is skipped. Never fails:
// a failed script leaves the configuration unchanged and an "exception" entry in its log. Adds the items'
// top-level keys to `present_keys`, and logs a warning for each guarded key that an item changed.
void apply_item_pair(Mapping& config, std::set<std::string>& present_keys, ItemLogs& logs,
                     ChainItem const& merge, ChainItem const& script, ItemContext const& context);

}  // namespace tolmo
