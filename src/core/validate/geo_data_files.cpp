#include "core/validate/geo_data_files.h"

#include <algorithm>
#include <fstream>
#include <sstream>

#include "base/ascii_lower.h"
#include "base/folder.h"
#include "brask-tolmo-logging/log.h"
#include "core/validate/geo_data.h"

namespace tolmo {

namespace fs = std::filesystem;

namespace {

std::string bytes_at(std::istream& file, std::uint64_t place, std::size_t size) {
    std::string bytes(size, '\0');
    file.clear();
    file.seekg(static_cast<std::streamoff>(place));
    file.read(bytes.data(), static_cast<std::streamsize>(size));
    bytes.resize(static_cast<std::size_t>(file.gcount()));
    return bytes;
}

// Such a database describes itself at its end.
bool is_database(std::istream& file, std::uint64_t size) {
    constexpr std::uint64_t longest_description = 128 << 10;
    auto const begin = size - std::min(size, longest_description);
    return bytes_at(file, begin, size - begin).contains("\xAB\xCD\xEFMaxMind.com");
}

// Protocol Buffers: one field 1 for each list, which itself begins with its name as field 1. The core wants to find "CN".
bool is_list_of_lists(std::istream& file, std::uint64_t size) {
    bool has_china = false;
    std::uint64_t place = 0;
    while (place < size) {
        auto const head = bytes_at(file, place, 16);
        if (!head.starts_with('\n')) return false;
        std::uint64_t length = 0;
        std::size_t i = 1;
        for (; i < head.size() && i < 8; ++i) {
            length |= std::uint64_t(head[i] & 0x7F) << (7 * (i - 1));
            if (!(head[i] & 0x80)) break;
        }
        has_china |= ascii_lower(std::string_view(head).substr(std::min(i + 1, head.size()), 4)) == "\n\2cn";
        place += i + 1 + length;
    }
    return place == size && has_china;
}

bool is_usable(fs::path const& path, std::istream& file, std::uint64_t size) {
    return size > 0 && (path.extension() == ".dat" ? is_list_of_lists(file, size) : is_database(file, size));
}

}  // namespace

fs::path find_geo_data(fs::path const& folder, std::string_view name) {
    auto const is_the_one = [&](fs::path const& file) {
        auto const found = ascii_lower(file.filename().native());
        std::error_code unknown;
        return (found == ascii_lower(name) ||
                (name == geo_data::addresses && (found == "country.mmdb" || found == "geoip.db"))) &&
               !is_directory(file, unknown);
    };
    auto files = list_folder(folder).value_or({});
    std::erase_if(files, std::not_fn(is_the_one));
    return files.empty() ? folder / name : std::ranges::min(files);
}

bool is_usable_geo_data(fs::path const& path) {
    std::error_code failed;
    auto const size = file_size(path, failed);
    std::ifstream file(path, std::ios::binary);
    return !failed && file && is_usable(path, file, size);
}
bool is_usable_geo_data(fs::path const& path, std::string const& content) {
    std::istringstream file(content);
    return is_usable(path, file, content.size());
}

std::set<std::string> leave_out_missing_geo_data(Mapping& config) {
    auto const folder = home_for_check(geo_data_folder(config));
    if (!folder) {
        log_failure(LogCategory::Config, folder.failure());
        return {};
    }
    std::set<std::string_view> missing;
    for (auto const name : geo_data::all)
        if (!is_usable_geo_data(find_geo_data(*folder, name))) missing.insert(name);
    return leave_out_geo_data(config, missing);
}

}  // namespace tolmo
