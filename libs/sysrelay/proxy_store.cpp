#include "sysrelay/proxy_store.h"

#include "base/system_error.h"
#include "base/utf8.h"
#include "base/white_space.h"

namespace tolmo {

Result<std::optional<std::string>> ProxyStore::run_tool(std::filesystem::path const& tool,
                                                        std::vector<std::string> arguments,
                                                        Wait const& wait) {
    // A tool normally takes 15 to 50 ms; with a stalled dconf it never ends.
    constexpr auto limit = std::chrono::seconds(3);
    auto const name = tool.filename().string();
    // In another locale, non-ASCII text comes back as "?" and messages are translated.
    auto ran =
        run_program({.path = tool,
                     .arguments = std::move(arguments),
                     .environment = {{"LC_ALL", "C.UTF-8"}, {"LANGUAGE", "C"}, {"LD_LIBRARY_PATH", ""}}},
                    Wait(wait, limit));
    if (!ran && is_system_error(ran.failure(), ENOENT)) return std::nullopt;
    if (!ran && ran.failure().find<TimedOut>())
        return Failure(ProxySettingsError::silent_desktop()).context(fmt::format("{} failed", name));
    if (!ran) return ran.failure().context(fmt::format("{} failed", name));
    if (ran->code != 0) return fail("{} failed: {}", name, trimmed(repair_utf8(ran->err)));
    return repair_utf8(ran->out);
}

}  // namespace tolmo
