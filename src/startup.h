// The start-up sequence, which runs as a task once the event loop is ready.
#pragma once

#include "base/threads.h"

namespace tolmo {

struct AppServices;

// A phase that fails is logged, and the next one follows. A start-up script that outlasts the sequence runs
// on as one of `tasks`.
void resolve_setup(AppServices& app, Tasks& tasks, Wait const& wait);

}  // namespace tolmo
