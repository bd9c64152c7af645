// The texts that the program shows outside its page: tray, notifications, the installer's prompt.
//
//     auto label = translate("tray.exit");                    // in the current language
//
// They stand in texts/, one file a language. What a language lacks shows in English. A text
// may hold a name in braces, such as {mode}, which the caller replaces. All functions may be called by any
// thread at any time; the texts live as long as the program.
#pragma once

#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace tolmo {

// The text of the current language, else the English one, else the key itself.
std::string_view translate(std::string_view key);

// A whole sentence, with its names in braces replaced.
//     translate_sentence("notifications.braskModeChanged.body", {{"mode", "Rule"}});
std::string translate_sentence(std::string_view key, std::map<std::string, std::string> const& values = {});

// The text of exactly this language.
std::optional<std::string_view> lookup_translation(std::string_view language, std::string_view key);

// "ar", "de", … in ascending order. Japanese is "jp", traditional Chinese "zhtw".
std::span<std::string_view const> supported_languages();

// The supported language that a user's or system's code stands for: "zh_Hant_TW" gives "zhtw". None for
// an empty code or an unsupported language.
std::optional<std::string_view> resolve_supported_language(std::string_view code);

// English until it is set. What doesn't resolve to a supported language gives Chinese.
void set_language(std::string_view code);

}  // namespace tolmo
