#include "brask-tolmo-runtime-bundle/core_home.h"

#include <algorithm>
#include <array>
#include <cstdint>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/ascii_lower.h"
#include "base/descriptor.h"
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

// A database of the format "bbolt". Each of its first two pages says where the others are; the latest holds. The core sees by
// itself if both are damaged.
bool lacks_pages(fs::path const& database) {
    struct FirstPage {
        std::array<char, 16> header;
        std::uint32_t magic, version, page_size, flags;
        std::uint64_t root, sequence, free_list, pages, change;
    };
    constexpr std::uint32_t magic = 0xED0CDAED;
    // Once, since the companion service looks here too, while the user can put a link or a pipe in its place.
    Descriptor const file(open(database.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK));
    struct stat status = {};
    if (!file || fstat(file.get(), &status) != 0 || !S_ISREG(status.st_mode)) return false;
    auto const read = [&]<class T>(std::uint64_t position, T value) {
        return pread(file.get(), &value, sizeof value, static_cast<off_t>(position)) == sizeof value ? value
                                                                                                     : T();
    };
    auto const first = read(0, FirstPage()), second = read(getpagesize(), FirstPage());
    auto const& latest = second.magic == magic && second.change > first.change ? second : first;
    if (latest.magic != magic) return false;
    auto const is_there = [&](std::uint64_t page) {  // each begins with its number
        return read(page * latest.page_size, std::uint64_t()) == page;
    };
    return static_cast<std::uint64_t>(status.st_size) < latest.pages * latest.page_size ||
           !is_there(latest.root) || !is_there(latest.free_list);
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
    if (auto const cache = home / cache_name; lacks_pages(cache)) fs::remove(cache, unknown);
}

}  // namespace tolmo
