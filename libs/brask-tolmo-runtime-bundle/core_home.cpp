#include "brask-tolmo-runtime-bundle/core_home.h"

#include <algorithm>

#include "base/ascii_lower.h"
#include "base/folder.h"
#include "brask-tolmo-runtime-bundle/destination.h"

namespace tolmo {

namespace fs = std::filesystem;

namespace {

// Named by the MD5 of their provider's address.
constexpr std::string_view provider_folders[] = {"proxies/", "rules/"};

bool is_md5(std::string_view name) {
    return name.size() == 32 && name.find_first_not_of("0123456789abcdef") == name.npos;
}

}  // namespace

bool is_geo_data(std::string_view destination) {
    auto const name = ascii_lower(destination);  // in any spelling
    return std::ranges::any_of(runtime_geodata_files, [&](auto file) { return ascii_lower(file) == name; });
}

bool is_core_file(std::string_view destination) {
    for (auto const folder : provider_folders)
        if (destination.starts_with(folder)) return is_md5(destination.substr(folder.size()));
    auto const name = ascii_lower(destination);
    return name == "cache.db" || name == "bundlemrs.7z" || name == "downloadui.tmp" || is_geo_data(name);
}

void remove_misplaced_folders(fs::path const& home) {
    std::error_code unknown;
    for (std::string_view const folder : {"", "proxies/", "rules/"})
        for (auto const& entry : list_folder(home / folder).value_or({}))
            if (is_core_file(fmt::format("{}{}", folder, entry.filename().native())) &&
                is_directory(symlink_status(entry, unknown)))
                (void)remove_at_any_depth(entry).ok();  // else the core says what is wrong
}

}  // namespace tolmo
