// Puts the desktop's proxy setting back when another program changes it.
//
//     guard_.emplace(setting, 30s);      // checks at once, then every 30 seconds
//     guard_.reset();                    // on return it no longer writes
#pragma once

#include "base/threads.h"
#include "sysrelay/desktop_proxy.h"

namespace tolmo {

class ProxyGuard {
public:
    // A failed check is logged, and the next one follows. Intervals that were missed make one check.
    ProxyGuard(ProxySetting expected, Duration interval);
    ~ProxyGuard();

private:
    std::optional<LoopThread> loop_;
};

}  // namespace tolmo
