// What a log line is on its way from the code that logs to the console and the log file.
//
// The program's own lines carry a category: see "brask-tolmo-logging/log.h". A library that is at
// home in other programs too logs under a target of its own:
//
//     log_event(LogLevel::Debug, "corelink::mihomo", "connected to {}", path);
#pragma once

#include <atomic>
#include <cstdint>
#include <source_location>
#include <string>
#include <string_view>

#include <fmt/format.h>

#include "base/failure.h"

namespace tolmo {

enum class LogLevel : std::uint8_t { Off, Error, Warn, Info, Debug, Trace };

struct LogEvent {
    LogLevel level;
    std::string_view target;
    std::string text;
    std::source_location where;
};

// The most verbose level that anybody wants to see at the moment.
inline std::atomic<LogLevel> most_verbose_log_level = LogLevel::Info;
inline bool log_enabled(LogLevel level) {
    return level <= most_verbose_log_level.load(std::memory_order_relaxed);
}

// Never waits for the disk and never fails.
void write_log_event(LogEvent event);

// Formats nothing when the level is off.
template <class... Args>
void log_event(LogLevel level, std::string_view target, FormatHere<std::type_identity_t<Args>...> format,
               Args&&... args) {
    if (!log_enabled(level)) return;
    write_log_event({level, target, fmt::vformat(format.text, fmt::make_format_args(args...)), format.where});
}

}  // namespace tolmo
