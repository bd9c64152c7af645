// What tests ask about the files that the program has left. Links are not followed.
#pragma once

#include <algorithm>

#include <sys/stat.h>

#include "base/files.h"
#include "base/folder.h"

namespace tolmo {

// Sorted.
inline std::vector<std::string> names_in(std::filesystem::path const& folder) {
    std::vector<std::string> names;
    for (auto const& entry : list_folder(folder).take()) names.push_back(entry.filename());
    std::ranges::sort(names);
    return names;
}

inline std::string content(std::filesystem::path const& file) {
    return read_bytes(file).value_or("(unreadable)");
}

// -1 if there is no such file.
inline uid_t owner_of(std::filesystem::path const& file) {
    struct stat status = {};
    return lstat(file.c_str(), &status) == 0 ? status.st_uid : -1;
}

// 0 if there is no such file.
inline unsigned permissions(std::filesystem::path const& file) {
    struct stat status = {};
    return lstat(file.c_str(), &status) == 0 ? status.st_mode & 07777 : 0;
}

}  // namespace tolmo
