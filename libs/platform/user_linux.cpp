#include "platform/user.h"

#include <algorithm>
#include <cstdlib>
#include <string_view>

#include <fmt/format.h>
#include <unistd.h>

namespace tolmo {

// The authority 22 with the first sub-authority 1 stands for the users of a Unix system.
std::string user_id(uid_t user) { return fmt::format("S-1-22-1-{}", user); }
std::string user_id() { return user_id(geteuid()); }

std::vector<std::string> ui_languages() {
    std::string locales;
    for (auto const* variable : {"LANGUAGE", "LC_ALL", "LC_MESSAGES", "LANG"})
        if (auto const* value = std::getenv(variable)) locales.append(value).push_back(':');
    locales += "C";  // in which programs speak English, as they do where they lack a translation

    std::vector<std::string> languages;
    for (std::string_view rest = locales; !rest.empty();) {
        auto const locale = rest.substr(0, rest.find(':'));
        rest.remove_prefix(std::min(locale.size() + 1, rest.size()));
        std::string language(locale.substr(0, locale.find_first_of(".@")));
        if (language == "C" || language == "POSIX") language = "en";
        if (!language.empty() && std::ranges::find(languages, language) == languages.end())
            languages.push_back(std::move(language));
    }
    return languages;
}

}  // namespace tolmo
