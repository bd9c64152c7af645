// Replaces the build of the core that is in use by the newest release of its channel, and restarts it. It also gets the
// first core. After any failure the old file is in its place again. One upgrade runs at a time.
//
// The release site signs nothing. What protects a download is a verified certificate at every hop.
//
//     bool const upgraded = TRY(upgrade.upgrade_brask_core(wait, /*force=*/false)).upgraded;
#pragma once

#include <atomic>
#include <mutex>
#include <optional>

#include "base/locks.h"
#include "core/update/staged_core.h"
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
    std::optional<bool> cancelled{};

    static constexpr auto fields = std::array{
        field<&CoreUpgradeReport::upgraded>().doc(
            " False when the managed core was already at the latest version."),
        field<&CoreUpgradeReport::cancelled>().omitted(),
    };
};

struct CoreUpgradeProgress {
    std::uint64_t received = 0;
    std::optional<std::uint64_t> total{};
    bool installing = false;  // it can no longer be cancelled

    static constexpr auto fields = std::array{
        field<&CoreUpgradeProgress::received>(),
        field<&CoreUpgradeProgress::total>(),
        field<&CoreUpgradeProgress::installing>(),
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
        std::atomic<bool> const& exiting;  // while it is set, a failed start says nothing about the core
    };
    explicit CoreUpgrade(Needs needs) : needs_(needs) {}

    // `force`: also where the installed version is the newest.
    Result<CoreUpgradeReport> upgrade_brask_core(Wait const& wait, bool force);

    // Nothing while no upgrade is under way.
    std::optional<CoreUpgradeProgress> get_core_upgrade_progress() const;
    void cancel_core_upgrade();

    // After an upgrade during which the program ended: brings the old core back, and removes what else is left of it. Only
    // at the start.
    static void remove_leftovers();

private:
    struct Release;
    struct Swap;
    void show_progress(std::optional<CoreUpgradeProgress> progress, Wait const* downloading);
    Result<std::optional<StagedCore>> stage_latest(std::filesystem::path const& core,
                                                   std::string const& installed, bool force,
                                                   Wait const& wait);
    Result<Release> resolve_latest_version(bool alpha, Wait const& wait) const;
    Result<std::string> download_package(Release const& release, Wait const& wait);
    Failure with_way_by_hand(Failure const& failure, std::filesystem::path const& core) const;
    Result<> activate(Swap& swap, Wait const& wait) const;
    void roll_back(Swap const& swap, Wait const& wait) const;

    Needs const needs_;
    TaskLock<LockRank::CoreUpgrading> upgrade_lock_;
    mutable std::mutex mutex_;
    std::optional<CoreUpgradeProgress> progress_;
    Wait const* downloading_ = nullptr;  // of the upgrade that can still be cancelled
};

}  // namespace tolmo
