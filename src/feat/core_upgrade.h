// Replaces the build of the core that is in use by the newest release of its channel, and restarts it.
// After any failure the old file is in its place again. One upgrade runs at a time.
//
// The release site signs nothing. What protects a download is a verified certificate at every hop.
//
//     bool const upgraded = TRY(upgrade.upgrade_brask_core(wait, /*force=*/false)).upgraded;
#pragma once

#include "base/locks.h"
#include "data/record.h"

namespace tolmo {

class Config;
class CoreControl;
class Downloader;
class PageEvents;
class RunState;
class ServiceMode;
struct PublisherSettings;

struct CoreUpgradeReport {
    bool upgraded;

    static constexpr auto fields = std::array{
        field<&CoreUpgradeReport::upgraded>().doc(
            " False when the managed core was already at the latest version."),
    };
};

class CoreUpgrade {
public:
    struct Needs {
        Config const& config;
        PublisherSettings const& publisher;
        Downloader& downloader;
        RunState& run_state;
        ServiceMode& service;
        CoreControl& control;
        PageEvents& events;
    };
    explicit CoreUpgrade(Needs needs) : needs_(needs) {}

    // `force`: also where the installed version is the newest.
    Result<CoreUpgradeReport> upgrade_brask_core(Wait const& wait, bool force);

    // After an upgrade during which the program ended: brings the old core back, and removes what else is left of it. Only
    // at the start.
    static void remove_leftovers();

private:
    struct Release;
    struct Swap;
    Result<Release> resolve_latest_version(bool alpha, Wait const& wait) const;
    Result<std::string> download_package(Release const& release, Wait const& wait) const;
    Result<> activate(Swap& swap, Wait const& wait) const;
    void roll_back(Swap const& swap, Wait const& wait) const;

    Needs const needs_;
    TaskLock<LockRank::CoreUpgrading> upgrade_lock_;
};

}  // namespace tolmo
