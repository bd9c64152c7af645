// What the core's words stand for. This is the one place that knows them.
//
//     return fail("{}", output).with(fault_in(output));
#pragma once

#include <string_view>

#include "brask-tolmo-faults/fault.h"

namespace tolmo::corelink {

// For all that the core has printed, or for its answer to a request. It prints its progress first, and errors that it can
// live with: the last one counts, or why it crashed. That stands in the value "said", if there is one.
Fault fault_in(std::string_view output, FaultKind otherwise = FaultKind::CoreRejected);

}  // namespace tolmo::corelink
