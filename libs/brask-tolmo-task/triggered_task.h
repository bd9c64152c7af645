// Background work that brings something up to date, however often that is asked for:
//
//     TriggeredTask dns_sync_{"dns-sync", [this](Wait const& wait) { sync_dns_override(wait); },
//                             [] { log_error(LogCategory::Config, "…"); }};
//     …
//     dns_sync_.trigger();
#pragma once

#include <functional>
#include <mutex>
#include <optional>

#include "base/threads.h"

namespace tolmo {

// Many triggers before a run begins lead to one run; any number during a run, to one more.
class TriggeredTask {
public:
    using Body = std::function<void(Wait const&)>;

    TriggeredTask(std::string name, Body body, std::function<void()> after_exception,
                  std::source_location started_at = std::source_location::current());

    // Never waits for a run.
    void trigger();
    // Ends the current run, and waits for that. Triggers have no effect any more.
    void stop() { loop_.reset(); }

private:
    void run(Wait const& wait, std::source_location started_at);

    Body const body_;
    std::function<void()> const after_exception_;
    std::mutex mutex_;
    std::condition_variable_any triggered_;
    bool pending_ = false;
    std::optional<LoopThread> loop_;
};

}  // namespace tolmo
