// What a log line is on its way from the code that logs to the console and the log file.
//
// The program's own lines carry a category: see "brask-tolmo-logging/log.h". A library that is
// independent of this program logs under a target of its own:
//
//     log_event(LogLevel::Debug, "corelink::mihomo", "connected to {}", path);
#pragma once

#include <atomic>
#include <concepts>
#include <cstdint>
#include <functional>
#include <optional>
#include <source_location>
#include <string>
#include <string_view>

#include <fmt/format.h>

namespace tolmo {

enum class LogLevel : std::uint8_t { Off, Error, Warn, Info, Debug, Trace };

// "ERROR" and so on.
std::string_view level_name(LogLevel level);
// By its name in upper or lower case.
std::optional<LogLevel> level_named(std::string_view name);

struct LogEvent {
    LogLevel level;
    std::string_view target;
    std::string text;
    std::source_location where;
};

// The most verbose level that the current filter lets pass. Until there is a log, only errors
// are kept: they are its first lines.
inline std::atomic<LogLevel> most_verbose_log_level = LogLevel::Error;
inline bool log_enabled(LogLevel level) {
    return level <= most_verbose_log_level.load(std::memory_order_relaxed);
}

void write_log_event(LogEvent const& event);

// A format string with the source location of its call.
template <class... Args>
struct FormatHere {
    fmt::string_view text;
    std::source_location where;

    template <std::convertible_to<std::string_view> T>
    consteval FormatHere(T const& text, std::source_location where = std::source_location::current())
        : text(text), where(where) {
        static_cast<void>(fmt::format_string<Args...>(text));  // is checked against Args
    }
};

// Formats nothing when the level is off. Never waits for the disk and never fails.
template <class... Args>
void log_event(LogLevel level, std::string_view target, FormatHere<std::type_identity_t<Args>...> format,
               Args&&... args) {
    if (!log_enabled(level)) return;
    write_log_event({level, target, fmt::vformat(format.text, fmt::make_format_args(args...)), format.where});
}

// Takes the events, from any thread and from several at once; it must not log anything itself.
using LogReceiver = std::function<void(LogEvent const&)>;
// Replaces the receiver; on return no thread is inside the former one. An empty one ends the log.
void send_log_events_to(LogReceiver receiver, LogLevel most_verbose);

}  // namespace tolmo
