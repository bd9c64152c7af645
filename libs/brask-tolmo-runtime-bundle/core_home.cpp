#include "brask-tolmo-runtime-bundle/core_home.h"

#include <algorithm>

#include "base/ascii_lower.h"
#include "base/folder.h"
#include "brask-tolmo-runtime-bundle/destination.h"

namespace tolmo {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view cache_name = "cache.db";

// Geo data, its cache, and the folder in which it unpacks a dashboard.
bool is_core_file(std::string_view name) {
    auto const lowercase = ascii_lower(name);
    return lowercase == cache_name || lowercase == "bundlemrs.7z" || lowercase == "downloadui.tmp" ||
           is_geo_data(name);
}

}  // namespace

bool is_geo_data(std::string_view destination) {
    auto const name = ascii_lower(destination);  // in any spelling
    return std::ranges::any_of(runtime_geodata_files, [&](auto file) { return ascii_lower(file) == name; });
}

void remove_unusable_files(fs::path const& home) {
    std::error_code unknown;
    for (auto const& entry : list_folder(home).value_or({}))
        if (is_core_file(entry.filename().native()) && is_directory(symlink_status(entry, unknown)))
            (void)remove_at_any_depth(entry).ok();  // else the core says what is wrong
}

bool remove_core_cache(fs::path const& home) {
    std::error_code unknown;
    return fs::remove(home / cache_name, unknown);
}

}  // namespace tolmo
