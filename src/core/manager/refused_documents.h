// Finds what the core refuses in the documents that users also edit by hand, so that a mistake there costs neither the
// profile nor the core.
//
//     if (leave_out_refused_base_values(config, validator, wait)) …     // the profile is worth another try
#pragma once

#include "config/config.h"
#include "core/validate/validator.h"

namespace tolmo {

// To be called within a change, whose drafts they edit. If they do, the user is told, with the core's reason.
bool leave_out_refused_base_values(Config& config, Validator const& validator, Wait const& wait);
// For the profile of the latest runtime configuration, once the core has refused that.
bool turn_refused_dns_override_off(Config& config, Validator const& validator, Wait const& wait);

}  // namespace tolmo
