// Applying the merge documents and scripts of the user to a configuration.
#pragma once

#include <map>
#include <set>

#include "brask-tolmo-config-render/chain_item.h"
#include "brask-tolmo-config-render/guard.h"
#include "brask-tolmo-profile-script/profile_script.h"

namespace tolmo {

// What the items of one build say, under their uids.
using ItemLogs = std::map<std::string, std::vector<ScriptLogEntry>>;

struct ItemContext {
    std::string const& profile_name;
    GuardedKeys const& guard;
    Wait const& wait;  // for scripts
};

// Applies first the merge document, then the script; an item of another type is skipped. Nothing
// here fails: a script that does leaves the configuration as it was and an "exception" in its log.
// Adds the top-level keys that the items brought to `present_keys`, and to the logs a warning for
// each key of the settings that an item tried to change.
void apply_item_pair(Mapping& config, std::set<std::string>& present_keys, ItemLogs& logs,
                     ChainItem const& merge, ChainItem const& script, ItemContext const& context);

}  // namespace tolmo
