#include "brask-tolmo-runtime-bundle/dashboard.h"

#include "brask-tolmo-runtime-bundle/destination.h"
#include "brask-tolmo-runtime-bundle/providers.h"
#include "platform/folders.h"

namespace tolmo {

namespace fs = std::filesystem;

std::optional<std::string> dashboard_mark_file(Mapping const& config, fs::path const& config_root) {
    auto const* folder = text_of(config, "external-ui");
    if (!folder || folder->empty()) return std::nullopt;
    auto const place =
        resolve_remote_destination(config_root, (config_root / folder->view()).lexically_normal().native());
    if (!place) return std::nullopt;
    auto const* name = text_of(config, "external-ui-name");
    return (fs::path(*place) / (name ? name->view() : "") / dashboard_mark).string();
}

Result<> mark_dashboard_folder(Mapping const& config, fs::path const& config_root) {
    auto const name = dashboard_mark_file(config, config_root);
    if (!name || !is_missing(config_root / *name)) return {};
    TRY(make_private_folder((config_root / *name).parent_path()));
    return save_file_atomically(config_root / *name, "", {.lasting = false});
}

}  // namespace tolmo
