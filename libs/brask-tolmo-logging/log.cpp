/*
 * Puts the category's tag before a log text and hands the line to write_log_event. Ordinary
 * messages arrive through the templates of the header, which have already checked the level;
 * log_failure builds its line here and checks for itself.
 */
#include "brask-tolmo-logging/log.h"

#include <array>

namespace tolmo {

namespace {
constexpr std::string_view target = "app";
}

std::string_view tag(LogCategory category) {
    // Indexed by the enum's value, so the order must be that of LogCategory. A category inserted
    // in the middle without its tag would shift all later ones.
    constexpr std::array<std::string_view, 19> tags{
        "[Cmd]",       "[Core]",     "[Config]",   "[Setup]",         "[System]",
        "[SysSignal]", "[Service]",  "[Hotkey]",   "[Window]",        "[Tray]",
        "[Timer]",     "[Frontend]", "[Backup]",   "[File]",          "[Lightweight]",
        "[Network]",   "[ProxMode]", "[Validate]", "[BraskTolmoNox]",
    };
    // A value beyond the table throws instead of reading past it.
    return tags.at(static_cast<std::size_t>(category));
}

void write_tagged(LogLevel level, LogCategory category, fmt::string_view format, fmt::format_args args,
                  std::source_location where) {
    // Tag and message share one string: Core with "started" gives "[Core] started".
    std::string text(tag(category));
    text += ' ';
    fmt::vformat_to(std::back_inserter(text), format, args);
    write_log_event({level, target, std::move(text), where});
}

void log_failure(LogCategory category, Failure const& failure, std::source_location where) {
    // Returns before the message is fetched and formatted. An enabled line for Config reads
    // "[[Config]] disk full".
    if (!log_enabled(LogLevel::Error)) return;
    // The brackets around the tag's own are part of the form.
    write_log_event(
        {LogLevel::Error, target, fmt::format("[{}] {}", tag(category), failure.message()), where});
}

}  // namespace tolmo
