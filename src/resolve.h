// The start-up sequence, which runs as a task once the event loop is ready.
#pragma once

#include "base/wait.h"

namespace tolmo {

struct AppServices;

// A phase that fails is logged, and the next one follows.
void resolve_setup(AppServices& app, Wait const& wait);

}  // namespace tolmo
