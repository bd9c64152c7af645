// Finds what the core refuses in the documents that users also edit by hand, so that a mistake there costs neither the
// profile nor the core. The files stay as they are; the user is told.
//
//     auto const base = without_refused_values(*config.core_config.latest(), profile, validator, wait);
#pragma once

#include "config/config.h"
#include "core/validate/validator.h"

namespace tolmo {

// A base configuration that the core accepts with the nodes, groups and lists of a profile, or without any: some values
// are fit only for a certain one.
struct UsableBase {
    Mapping config;
    std::vector<LostValue> lost{};  // what was left out, with the core's reasons
};
UsableBase without_refused_values(IBraskTemp const& base, Mapping const& profile, Validator const& validator,
                                  Wait const& wait);
// To be called once such a configuration is used.
void report_lost_values(UsableBase const& base, DocumentNotices& notices);

// For the profile of the latest runtime configuration, once the core has refused that, and within a change: it edits the
// draft of the settings. Returns whether it has, as the profile is then worth another try.
bool turn_refused_dns_override_off(Config& config, Validator const& validator, Wait const& wait);

}  // namespace tolmo
