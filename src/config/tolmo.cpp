/*
 * Interprets the raw settings for the rest of the program, with a fallback wherever text is absent
 * or unknown. The settings of a new program get their language fixed once, when they are made.
 */
#include "config/tolmo.h"

#include "base/ascii_lower.h"
#include "brask-tolmo-i18n/translation.h"
#include "platform/user.h"

namespace tolmo {

ITolmo ITolmo::defaults() {
    // The row of the language gives no value, so get_language finds none set and goes by the
    // desktop's user.
    auto settings = first_values<ITolmo>();
    settings.language = settings.get_language();
    return settings;
}

std::string_view ITolmo::get_language() const {
    if (auto const chosen = resolve_supported_language(value_of<&ITolmo::language>(*this))) return *chosen;
    for (auto const& preferred : ui_languages())
        if (auto const supported = resolve_supported_language(preferred)) return *supported;
    return "zh";
}

// Case doesn't matter, so "WARN" is a warning level, and unknown text such as "verbose" gives Info
// like an absent setting.
LogLevel ITolmo::get_log_level() const {
    auto text = ascii_lower(value_of<&ITolmo::app_log_level>(*this));
    if (text == "silent") return LogLevel::Off;
    if (text == "error") return LogLevel::Error;
    if (text == "warn") return LogLevel::Warn;
    if (text == "debug") return LogLevel::Debug;
    if (text == "trace") return LogLevel::Trace;
    return LogLevel::Info;
}

LogRotation ITolmo::log_rotation() const {
    return {.max_size_kib = value_of<&ITolmo::app_log_max_size>(*this),
            .max_files = value_of<&ITolmo::app_log_max_count>(*this)};
}

}  // namespace tolmo
