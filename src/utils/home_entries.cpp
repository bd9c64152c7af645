#include "utils/home_entries.h"

#include <ctime>

namespace tolmo {

void set_misplaced_entries_aside() {
    std::error_code failed;
    for (auto const& word : words_of<HomeEntry>()) {
        auto const entry = static_cast<HomeEntry>(word.value);
        auto const path = home_path(entry);
        if (entry <= HomeEntry::DnsConfig || !path) continue;
        auto const found = symlink_status(*path, failed);
        if (!exists(found) || is_symlink(found)) continue;  // links are the user's own
        auto aside = *path;
        aside += fmt::format(".misplaced-{}", std::time(nullptr));
        if (entry < HomeEntry::CoreHome ? !is_regular_file(found) : !is_directory(found))
            rename(*path, aside, failed);
    }
}

}  // namespace tolmo
