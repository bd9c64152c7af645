// Notices when another program changes the desktop's proxy setting, and puts it back if the user wants that.
//
//     guard_.emplace({.expected = setting, .interval = 30s, .repairs = true, .on_checked = …});
//     guard_.reset();                    // on return it no longer writes
#pragma once

#include "base/threads.h"
#include "sysrelay/desktop_proxy.h"

namespace tolmo {

class ProxyGuard {
public:
    struct Needs {
        ProxySetting expected;
        Duration interval;  // the first check comes at once
        bool repairs;
        std::function<void(bool holds)> on_checked;  // whether the desktop has the setting, after a repair
    };
    // A failed check is logged, and the next one follows. Intervals that were missed make one check.
    explicit ProxyGuard(Needs needs);
    ~ProxyGuard();

private:
    std::optional<LoopThread> loop_;
};

}  // namespace tolmo
