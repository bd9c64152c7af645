#include "utils/stale_saves.h"

#include <algorithm>
#include <iterator>

#include <unistd.h>

#include "base/folder.h"
#include "base/number.h"
#include "utils/home_entries.h"

namespace tolmo {

namespace {

// Strict, so that a file of the user's such as "notes.tmp-old" stays.
bool is_temporary_save(std::filesystem::path const& file) {
    constexpr std::string_view start = ".tmp-";
    constexpr std::size_t random_length = 21;
    auto const extension = file.extension().string();
    auto const dash = extension.find('-', start.size());
    return extension.starts_with(start) && dash != extension.npos &&
           parse_decimal<unsigned>(extension.substr(start.size(), dash - start.size())) &&
           extension.size() - (dash + 1) == random_length;
}

}  // namespace

void remove_stale_saves() {
    std::vector folders{app_home_dir(), core_home_dir(), app_profiles_dir(), home_path(HomeEntry::Backups)};
    if (auto const geo_data = home_path(HomeEntry::GeoData))
        std::ranges::move(list_folder(*geo_data).value_or({}), std::back_inserter(folders));
    for (auto const& folder : folders) {
        if (!folder) continue;
        for (auto const& file : list_folder(*folder).value_or({}))
            if (is_temporary_save(file) || is_temporary_save(file.stem())) unlink(file.c_str());
    }
}

}  // namespace tolmo
