// For which profiles the user's own DNS settings are on.
//
//     bool const is_on = resolve_profile_dns_settings(settings, profile_uid).enabled;
#pragma once

#include "config/runtime.h"
#include "config/tolmo.h"

namespace tolmo {

// What holds for a profile: its own entry, else the general switch.
ProfileDnsSettings resolve_profile_dns_settings(ITolmo const& settings, std::string_view profile_uid);

// Updates a profile's entry with the outcome of the last build; returns whether that changed it. If
// the user has chosen anew since that build, that choice stands.
bool write_back_dns_override_state(DnsOverrideState const& state, ITolmo& settings);

}  // namespace tolmo
