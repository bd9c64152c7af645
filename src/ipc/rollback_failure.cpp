#include "ipc/rollback_failure.h"

#include "ipc/system_proxy_error.h"

namespace tolmo {

Failure attach_rollback_failure(Failure const& earlier, Failure const& rollback) {
    bool rollback_leads = rollback.find<SystemProxyError>() && !earlier.find<SystemProxyError>();
    auto joined =
        rollback_leads
            ? rollback.context(fmt::format("this rollback followed an earlier failure: {}", earlier.full()))
            : earlier.context(fmt::format("the rollback that followed also failed: {}", rollback.full()));

    // The failure that was flattened into the text may have held the marker.
    bool partly_applied =
        earlier.find<SystemProxyPartlyApplied>() || rollback.find<SystemProxyPartlyApplied>();
    if (partly_applied && !joined.find<SystemProxyPartlyApplied>())
        return joined.context(SystemProxyPartlyApplied{});
    return joined;
}

}  // namespace tolmo
