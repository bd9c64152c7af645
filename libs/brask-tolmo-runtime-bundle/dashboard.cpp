#include "brask-tolmo-runtime-bundle/dashboard.h"

#include "base/files.h"
#include "base/folder.h"
#include "base/replace_all.h"
#include "brask-tolmo-runtime-bundle/destination.h"
#include "brask-tolmo-runtime-bundle/providers.h"
#include "platform/folders.h"

namespace tolmo {

namespace fs = std::filesystem;

// The core shows this folder's files to all who ask, without its secret, and empties it for a download. So it holds
// nothing else, and no page from another address.
void set_dashboard_folder(Mapping& config) {
    auto const* folder = text_of(config, "external-ui");
    if (!folder || folder->empty()) {
        // With a mere name, the core would download a page into "ui" that only another configuration shows.
        for (auto key : {"external-ui", "external-ui-name"}) config.remove_in_order(key);
        return;
    }
    std::string name = "page";
    for (auto const& part : fs::path(replace_all(folder->str(), "\\", "/")))
        if (is_bare_file_name(part.native())) name = part;
    auto const place = fmt::format("{}/{}", dashboard_folder, name);
    auto const address = text_or_empty(config, "external-ui-url");
    ClaimedDestinations claimed;
    config.set("external-ui", address.empty() ? place : hashed_destination(place, address, claimed));
}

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
