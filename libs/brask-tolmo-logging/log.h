// How the program logs. Every line names the area that it comes from:
//
//     log_info(LogCategory::Core, "started as process {}", pid);
//     log_failure(LogCategory::Config, result.failure());
//
// Nothing is formatted when the level is off. No call waits for the disk, and none fails.
//
// Users search for the Chinese texts, so these stay. New texts are English.
#pragma once

#include "base/failure.h"
#include "tracing-marlow/event.h"

namespace tolmo {

enum class LogCategory : std::uint8_t {
    Cmd,
    Core,
    Config,
    Setup,
    System,
    SysSignal,
    Service,
    Hotkey,
    Window,
    Tray,
    Timer,
    Frontend,
    Backup,
    File,
    Lightweight,
    Network,
    ProxMode,
    Validate,
    BraskTolmoNox,
};

// "[Core]" and so on, as the line shows it.
std::string_view tag(LogCategory category);

// For an operation's failure that goes no further than this line: an error with its outermost text.
void log_failure(LogCategory category, Failure const& failure,
                 std::source_location where = std::source_location::current());

void write_tagged(LogLevel level, LogCategory category, fmt::string_view format, fmt::format_args args,
                  std::source_location where);

// For a level that is only known at run time; the four below read better.
template <class... Args>
void log_tagged(LogLevel level, LogCategory category, FormatHere<std::type_identity_t<Args>...> format,
                Args&&... args) {
    if (log_enabled(level))
        write_tagged(level, category, format.text, fmt::make_format_args(args...), format.where);
}

template <class... Args>
void log_error(LogCategory category, FormatHere<std::type_identity_t<Args>...> format, Args&&... args) {
    log_tagged<Args...>(LogLevel::Error, category, format, std::forward<Args>(args)...);
}
template <class... Args>
void log_warn(LogCategory category, FormatHere<std::type_identity_t<Args>...> format, Args&&... args) {
    log_tagged<Args...>(LogLevel::Warn, category, format, std::forward<Args>(args)...);
}
template <class... Args>
void log_info(LogCategory category, FormatHere<std::type_identity_t<Args>...> format, Args&&... args) {
    log_tagged<Args...>(LogLevel::Info, category, format, std::forward<Args>(args)...);
}
template <class... Args>
void log_debug(LogCategory category, FormatHere<std::type_identity_t<Args>...> format, Args&&... args) {
    log_tagged<Args...>(LogLevel::Debug, category, format, std::forward<Args>(args)...);
}

}  // namespace tolmo
