/*
 * Raises update intervals of 1 to 1439 minutes to 1440, once per home folder. The marker file is
 * looked for first and written last, so a failed edit leaves no marker and the next call tries
 * again.
 */
#include "config/update_interval.h"

#include "base/files.h"
#include "brask-tolmo-logging/log.h"
#include "config/profile_list.h"
#include "utils/home_entries.h"

namespace tolmo {

namespace {

constexpr std::uint64_t shortest = 24 * 60;  // minutes

// 0 means never.
std::uint64_t raise_profile_update_intervals(std::vector<PrfItem>& items) {
    std::uint64_t raised = 0;
    for (auto& item : items) {
        // A missing option counts as 0 and is skipped, so the option surely exists where it is
        // written below.
        auto interval = item.option ? item.option->update_interval.value_or(0) : 0;
        if (interval == 0 || interval >= shortest) continue;
        item.option->update_interval = shortest;
        ++raised;
    }
    return raised;
}

}  // namespace

Result<> migrate_profile_update_intervals(Config& config, Wait const& wait) {
    auto marker = TRY(home_path(HomeEntry::IntervalsMigrated));
    if (!is_missing(marker)) return {};

    std::uint64_t raised = 0;
    TRY(edit_profiles(config, wait, [&](IProfiles& profiles) -> Result<bool> {
        if (!profiles.items)
            return fail("profiles.yaml was not loaded; refusing to record the migration as done");
        raised = raise_profile_update_intervals(*profiles.items);
        return raised > 0;
    }));
    if (raised > 0)
        log_info(LogCategory::Setup, "已将 {} 个订阅的自动更新间隔提升到 {} 分钟", raised, shortest);
    // Written even if nothing was raised, or a shorter interval set later would be raised at the
    // next start.
    return save_file_atomically(marker, "");
}

}  // namespace tolmo
