/*
 * Lists and removes folders, and judges paths and names. A missing folder is a failure for
 * list_folder, counts as success for remove_at_any_depth and makes resolves_into say no.
 * is_bare_file_name looks at the text alone.
 */
#include "base/folder.h"

#include <cstdio>

#include <ftw.h>
#include <sys/stat.h>

#include "base/system_error.h"

namespace tolmo {

using std::filesystem::path;

Result<std::vector<path>> list_folder(path const& folder) {
    std::vector<path> names;
    std::error_code failed;
    for (std::filesystem::directory_iterator at(folder, failed), end; !failed && at != end;
         at.increment(failed))
        names.push_back(at->path());
    if (failed) return SystemError{failed.value()};
    return names;
}

Result<> remove_at_any_depth(path const& place) {
    constexpr int most_open = 16;
    // One pass for each such folder, of which a path has room for some 2000 within each other.
    constexpr int most_unreadable = 5000, was_unreadable = EAGAIN;
    // FTW_DEPTH brings children before their folder. An unreadable folder that isn't empty is
    // opened up by chmod, and the special errno then ends this pass so that the next one can go
    // inside.
    auto const remove_one = [](char const* name, struct stat const*, int kind, FTW*) {
        if (::remove(name) == 0 || errno == ENOENT) return 0;
        if (kind == FTW_DNR && errno == ENOTEMPTY && chmod(name, S_IRWXU) == 0) errno = was_unreadable;
        return -1;
    };
    // Unreadable folders have their own count and use up no attempt. ENOTEMPTY is given up on at
    // the fifth time.
    for (int attempt = 1, unreadable = 0;
         nftw(place.c_str(), remove_one, most_open, FTW_DEPTH | FTW_PHYS) != 0;) {
        if (errno == ENOENT) return {};
        if (errno == was_unreadable && ++unreadable < most_unreadable) continue;
        // Another program may still be writing there.
        if (errno != ENOTEMPTY || ++attempt > 5) return SystemError();
    }
    return {};
}

bool resolves_into(path const& file, path const& folder) {
    std::error_code no_file, no_folder;
    auto const resolved = canonical(file, no_file), root = canonical(folder, no_folder);
    // The slash that root / "" appends keeps "/a/bc" from counting as inside "/a/b".
    return !no_file && !no_folder && resolved.native().starts_with((root / "").native());
}

bool is_bare_file_name(std::string_view name) {
    return !name.empty() && name != "." && name != ".." &&
           name.find_first_of(std::string_view("/\\\0", 3)) == name.npos;
}

}  // namespace tolmo
