// Notices when the user or another program changes the desktop's proxy setting, and puts it back if the user wants that.
// A change is told at once; the repair keeps to its interval, since two programs that both repair would go on for ever.
//
//     guard_.emplace({.expected = setting, .interval = 30s, .repairs = true, .on_checked = …, .on_change = …});
//     guard_.reset();                    // on return it no longer writes
//
// It also finishes a write that the desktop has refused.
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
        std::function<void()> on_change;             // it sends clients elsewhere than before
        // If set, it is called until it succeeds, after ever longer pauses, before anything is checked.
        std::function<Result<>(Wait const&)> unfinished_write = {};
    };
    // A failed check is logged, and the next one follows. Intervals that were missed make one check. ProxyOff is only
    // watched for changes, since the user may have a proxy of another program.
    explicit ProxyGuard(Needs needs);
    ~ProxyGuard();

private:
    std::optional<LoopThread> loop_;
};

}  // namespace tolmo
