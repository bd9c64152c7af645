// A profile's lists of nodes and rules that have got a new address, as with each new token.
//
//     let_earlier_lists_stand_in(*running, next);    // before the core goes over to `next`
//
// The core gets a list through its own groups. Without it these are empty, so the core would ask directly, and a list whose
// site is blocked would never come. So the earlier list stands in until the new one is there (enhance/ways_to_lists.h).
#pragma once

#include "data/value.h"

namespace tolmo {

void let_earlier_lists_stand_in(Mapping const& running, Mapping const& next);

}  // namespace tolmo
