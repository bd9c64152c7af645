/*
 * Sets up folders first, because the files go into them, then writes the three configuration files
 * where they are missing, and last checks the core's name in the settings, which may have been
 * written a moment before. The first failure ends the sequence and leaves what was already made.
 */
#include "config/app_home.h"

#include "config/layer_files.h"
#include "config/selected_core.h"
#include "platform/folders.h"
#include "utils/dirs.h"
#include "utils/yaml_file.h"

namespace tolmo {

namespace {

using std::filesystem::path;

Result<> ensure_app_folders() {
    struct {
        std::string_view name;
        Result<path> (*find)();
    } const folders[] = {
        {"app_home", app_home_dir},
        {"app_profiles", app_profiles_dir},
        {"app_logs", app_logs_dir},
        {"service_logs", service_logs_dir},
    };
    for (auto const& [name, find] : folders) {
        auto folder = TRY(find());
        // A failure counts only if the folder is still missing afterwards; one that exists is good
        // enough to go on.
        if (auto made = make_private_folder(folder); !made && is_missing(folder))
            return fail("Failed to create {} directory {}: {}", name, shown(folder), made.failure().full());
    }
    return {};
}

template <class T>
Result<> create_if_missing(Result<path> const& file, std::string_view name, T const& content) {
    // A file that exists is left alone whatever it holds, even broken YAML.
    if (!file || !is_missing(*file)) return {};
    if (auto created = create_yaml(*file, content, "# Nimbro"); !created)
        return fail("Failed to create {} config: {}", name, created.failure().message());
    return {};
}

// Settings that can't be read are left to load_settings.
Result<> check_brask_core_at_start() {
    auto settings = read_yaml<ITolmo>(TRY(tolmo_config_path()));
    if (!settings) return {};
    auto const core = selected_core(*settings);
    // Compared without outer spaces, so " tolmo-mihomo " causes no rewrite. A missing name counts
    // as empty, differs from the selected core and is replaced.
    if (trimmed(settings->brask_core.value_or("")) == core) return {};
    settings->brask_core = core;
    return save_settings(*settings);
}

}  // namespace

Result<> init_app_home() {
    TRY(ensure_app_folders());
    TRY(create_if_missing(brask_config_path(), "brask", IBraskTemp::defaults().config));
    TRY(create_if_missing(tolmo_config_path(), "tolmo", ITolmo::defaults()));
    TRY(create_if_missing(profiles_path(), "profiles", IProfiles()));
    if (auto checked = check_brask_core_at_start(); !checked)
        return fail("Failed to validate tolmo config: {}", checked.failure().message());
    return {};
}

}  // namespace tolmo
