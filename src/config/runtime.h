// The configuration that the core runs with, and what was learned while it was built.
#pragma once

#include <optional>
#include <set>
#include <string>

#include "brask-tolmo-profile-script/script_run.h"

namespace tolmo {

// Whether the user's DNS settings took part in a build, and why.
struct DnsOverrideState {
    std::optional<std::string> fingerprint;   // of the profile's own DNS keys, if it has any
    std::optional<std::string> confirmation;  // the fingerprint for which the user agreed
    std::string profile_uid;                  // empty without a current profile
    bool applied = false;
    bool enabled = false;
};

// What the chain editor has changed. A new build of the configuration drops it.
struct ProxyChain {
    List names;           // from the first hop to the exit node
    List proxies_before;  // "proxies" without the chain
};

struct IRuntime {
    std::optional<Mapping> config;  // none before the first build
    // The top-level keys of the profile and its items, lowercased.
    std::set<std::string> present_keys;
    ItemLogs item_logs;
    std::optional<DnsOverrideState> dns_override;
    std::optional<ProxyChain> chain;
    // Why the current profile has no part in it, if that is so.
    std::optional<std::string> profile_problem;
};

}  // namespace tolmo
