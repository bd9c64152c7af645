#include "config/tolmo.h"

#include "base/ascii_lower.h"
#include "brask-tolmo-i18n/translation.h"
#include "platform/user.h"

namespace tolmo {

std::string_view system_language() {
    for (auto const& language : ui_languages())
        if (auto const supported = resolve_supported_language(language)) return *supported;
    return "zh";
}

ITolmo ITolmo::defaults() {
    auto settings = first_values<ITolmo>();
    settings.language = system_language();
    return settings;
}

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
