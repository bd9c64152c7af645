// Icons that a profile or the user names, and icon files in the data folder: downloaded ones, and those that the user
// picks for the tray.
//
//     auto const icon = TRY(icons.draw_picture(wait, group.icon, 48, 48));
#pragma once

#include "base/locks.h"
#include "data/record.h"
#include "shell/page.h"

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

class Icons {
public:
    explicit Icons(Downloader const& downloader) : downloader_(downloader) {}

    // A picture from outside as a PNG, whose longer side has `least` to `most` pixels: all that the page ever decodes.
    // `source` is a web address, a data address or the text of an SVG. Empty if it holds no picture, or one that asks for
    // too much; fails if it can't be downloaded.
    Result<Payload> draw_picture(Wait const& wait, std::string const& source, std::uint16_t least,
                                 std::uint16_t most);

    // Downloads a picture, unless the cache already has a file of that name. The newest ones stay there. Returns its path, and refuses
    // any name that isn't a plain file name.
    Result<std::string> download_icon_cache(Wait const& wait, std::string const& url,
                                            std::string const& name);

private:
    Result<std::string> draw(std::string_view picture, int least, int most, Wait const& wait);
    bool is_valid_icon_content(std::string_view bytes, Wait const& wait);

    Downloader const& downloader_;
    TaskLock<LockRank::PictureDrawing> drawing_;  // so that many large ones take no more memory than one
};

// Stores a copy as "NAME-CURRENT_T.EXTENSION", then removes the previous pick. Refuses what the tray can't show,
// and any name that isn't a plain file name.
Result<std::string> copy_icon_file(Wait const&, std::string const& path, IconInfo const& icon_info);

}  // namespace tolmo
