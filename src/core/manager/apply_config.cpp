#include "core/manager/apply_config.h"

#include "utils/dirs.h"

namespace tolmo {

namespace {

bool is_running(Result<> const& answer) {
    if (answer) return true;
    auto const* no_reply = answer.failure().find<http::NoReply>();
    return !no_reply || no_reply->reason != http::NoReply::Reason::refused;
}

}  // namespace

Result<> apply_config_to_core(corelink::Mihomo const& core, std::filesystem::path const& file,
                              Wait const& wait) {
    auto reloaded = core.reload_config(true, TRY(path_to_string(file)), wait);
    if (!is_running(reloaded)) return {};
    return std::move(reloaded).context("failed to apply the configuration");
}

}  // namespace tolmo
