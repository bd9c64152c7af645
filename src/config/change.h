// One change of what the core and the desktop follow: the exclusive right to make it, the drafts, and the way back.
//
//     auto change = TRY(config.begin_change(wait));          // once the one under way has ended
//     config.settings.draft_mut([&](ITolmo& settings) { merge(settings, patch); });
//     TRY(change.commit());                                  // saves the documents; the drafts are what counts now
//
// Drafts that aren't committed are discarded at the end. Where the core or the desktop has to follow, the change
// is made through Changes (core/manager/changes.h), which takes that back as well.
#pragma once

#include "base/locks.h"

namespace tolmo {

class Config;

using ChangeLock = TaskLock<LockRank::Change>;
using UpdateLock = TaskLock<LockRank::ConfigUpdate>;

class Change {
public:
    Change(Change&& other) noexcept;
    Change& operator=(Change&& other) = delete;
    ~Change();

    // Saves "config.yaml" and "tolmo.yaml" if their layers have a draft, and makes all drafts but that of the
    // profiles the committed values (see edit_profiles). After a failure the files are as before, and the drafts
    // are still there. A change may commit more than once.
    Result<> commit();
    // Also brings back the session's port (Config::runtime_mixed_port_override).
    void discard();

private:
    friend Config;
    Change(Config& config, ChangeLock::Held held, std::optional<UpdateLock::Held> update);

    Config* config_;  // null once moved from
    std::optional<UpdateLock::Held> update_;
    ChangeLock::Held held_;
    std::uint16_t earlier_port_override_;
};

}  // namespace tolmo
