#include "feat/core_control.h"

namespace tolmo {

Result<> CoreControl::restart_core(Wait const& wait) {
    auto const guard = needs_.updater.try_begin_update();
    if (!guard) return fail("configuration update is already running");
    return needs_.manager.restart_core_inner(wait);
}

}  // namespace tolmo
