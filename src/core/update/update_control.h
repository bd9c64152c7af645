// The silent update cycle, and what it shares with an install. Ten seconds after the start and then daily,
// the cycle looks for a newer release and puts its package into the update cache. It installs nothing. Without a network
// it tries again within minutes.
//
//     updates.spawn_silent_updater();
//     updates.cancel_silent_update();     // `auto_check_update` was switched off
#pragma once

#include "base/locks.h"
#include "base/threads.h"
#include "updater/updater.h"

namespace tolmo {

class Config;
struct ProductSettings;

class UpdateControl {
public:
    struct Needs {
        Config& config;
        ProductSettings const& product;
        ThreadPool& pool;
    };
    explicit UpdateControl(Needs needs);

    updater::Updater const updater;
    // Held from the look into the cache to the end of a download; never together with another lock.
    TaskLock<LockRank::UpdateCache> cache_lock;

    void spawn_silent_updater();
    // Ends a running cycle and empties the cache. An install goes on.
    void cancel_silent_update();

private:
    Result<> run_silent_update_cycle(Wait const& wait);
    Result<bool> cache_package(updater::OfferedUpdate const& update, Wait const& cycle);
    bool auto_check_is_on() const;

    Config& config_;
    std::mutex mutex_;
    std::shared_ptr<Wait const> silent_cycle_;  // of the latest cycle
    Tasks tasks_;
};

}  // namespace tolmo
