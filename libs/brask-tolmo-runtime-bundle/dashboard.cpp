#include "brask-tolmo-runtime-bundle/dashboard.h"

#include "base/files.h"
#include "brask-tolmo-runtime-bundle/providers.h"
#include "platform/folders.h"

namespace tolmo {

namespace fs = std::filesystem;

std::optional<std::string> dashboard_mark_file(Mapping const& config) {
    auto const* folder = text_of(config, "external-ui");
    if (!folder || folder->empty()) return std::nullopt;
    auto const* name = text_of(config, "external-ui-name");
    return (fs::path(folder->view()) / (name ? name->view() : "") / dashboard_mark).string();
}

Result<> mark_dashboard_folder(Mapping const& config, fs::path const& config_root) {
    auto const name = dashboard_mark_file(config);
    if (!name || !is_missing(config_root / *name)) return {};
    TRY(make_private_folder((config_root / *name).parent_path()));
    return save_file_atomically(config_root / *name, "", {.lasting = false});
}

}  // namespace tolmo
