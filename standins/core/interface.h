// The HTTP interface through which the core is driven.
#pragma once

#include <csignal>

#include "http/server.h"
#include "standins/core/core.h"

namespace tolmo::standin {

// How "POST /restart" tells the main thread.
inline constexpr int restart_signal = SIGUSR1;

// Answers one request as the plan wants it, or else as a core does.
http::Answer answer(Core& core, http::Incoming const& request, Wait const& wait);

}  // namespace tolmo::standin
