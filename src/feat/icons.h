// Icon files in the data folder: those of proxy groups, which the page has downloaded once, and those that
// the user picks for the tray. Both functions return the stored file's path, and refuse any name that isn't
// a plain file name.
//
//     auto const file = TRY(download_icon_cache(downloader, wait, url, "asia.png"));
#pragma once

#include "base/wait.h"
#include "data/record.h"

namespace tolmo {

class Downloader;

struct IconInfo {
    Text name;
    Text previous_t;  // the time stamp of the previous pick; blank if there is none
    Text current_t;

    static constexpr auto fields = std::array{
        field<&IconInfo::name>("name"),
        field<&IconInfo::previous_t>("previous_t"),
        field<&IconInfo::current_t>("current_t"),
    };
};

// Downloads a PNG, BMP, ICO or SVG file, unless the cache already has a file of that name.
Result<std::string> download_icon_cache(Downloader& downloader, Wait const& wait, std::string const& url,
                                        std::string const& name);

// Stores a copy as "NAME-CURRENT_T.EXTENSION", then removes the previous pick. Refuses what the tray can't show.
Result<std::string> copy_icon_file(Wait const&, std::string const& path, IconInfo const& icon_info);

}  // namespace tolmo
