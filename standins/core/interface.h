// The HTTP interface through which the core is driven.
#pragma once

#include "http/server.h"
#include "standins/core/core.h"

namespace tolmo::standin {

// Answers one request as the plan wants it, or else as a core does.
http::Answer answer(Core& core, http::Incoming const& request, Wait const& wait);

}  // namespace tolmo::standin
