// For tests: sees all that is logged while it lives.
//
//     LogCapture log;
//     …
//     EXPECT_THAT(log.lines(), Contains("ERROR [Config] …"));
#pragma once

#include <mutex>
#include <string>
#include <vector>

#include "tracing-marlow/event.h"

namespace tolmo {

class LogCapture {
public:
    explicit LogCapture(LogLevel most_verbose = LogLevel::Trace) {
        send_log_events_to([](LogEvent const&) {}, LogLevel::Off);  // takes what others have left
        send_log_events_to(
            [this](LogEvent const& event) {
                std::lock_guard guard(mutex_);
                lines_.push_back(fmt::format("{} {}", level_name(event.level), event.text));
            },
            most_verbose);
    }
    ~LogCapture() { send_log_events_to({}, LogLevel::Off); }
    LogCapture(LogCapture const&) = delete;
    LogCapture& operator=(LogCapture const&) = delete;

    std::vector<std::string> lines() const {
        std::lock_guard guard(mutex_);
        return lines_;
    }

private:
    mutable std::mutex mutex_;
    std::vector<std::string> lines_;
};

}  // namespace tolmo
