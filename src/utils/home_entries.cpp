#include "utils/home_entries.h"

#include "base/user_file.h"

namespace tolmo {

void set_misplaced_entries_aside() {
    std::error_code failed;
    for (auto const& word : words_of<HomeEntry>()) {
        auto const entry = static_cast<HomeEntry>(word.value);
        auto const path = home_path(entry);
        if (entry <= HomeEntry::DnsConfig || !path) continue;
        auto const found =
            std::filesystem::status(*path, failed);  // users may put a link to another disk there
        bool const is_usable = entry < HomeEntry::CoreHome ? is_regular_file(found) : is_directory(found);
        if (exists(found) && !is_usable && set_aside(*path, "misplaced"))
            std::filesystem::remove(*path, failed);
    }
}

}  // namespace tolmo
