// Brings the geo data without which the configuration in use had to be built. Where the site is blocked, they come through
// the user's own nodes: the core already runs with these.
//
//     geo_data.check_soon();       // after each change of the runtime configuration
//
// What can't be had is told and tried again after growing pauses, and after the next change. A file that lacks a list which
// the profile names may be the user's own, so only the user's order replaces it.
#pragma once

#include "brask-tolmo-task/triggered_task.h"
#include "config/config.h"
#include "core/download.h"

namespace tolmo {

class RunState;
namespace corelink {
class Mihomo;
}

class GeoDataDownload {
public:
    struct Needs {
        Config& config;
        RunState& run_state;
        corelink::Mihomo const& core;
        Downloader const& downloader;
        // Makes the core run with what has come.
        std::function<Result<>(Wait const&)> rebuild;
        std::function<void()> end_connections;
    };
    explicit GeoDataDownload(Needs needs);

    void check_soon();
    // Renews all that the configuration needs. Returns whether there was anything new; if a part can't be had, it fails, but
    // the rest is in use.
    Result<bool> update_geo_data(Wait const& wait);

private:
    void check(Wait const& wait);
    bool wait_for_core(Wait const& wait) const;
    using Files = std::set<std::string>;
    struct Missing {
        Files all, to_download;
    };
    Missing tell_missing(IRuntime const& runtime) const;
    void leave_out_lists(IRuntime const& runtime, Wait const& wait) const;
    // `in_use` ends once the core runs with another configuration.
    Result<> download_and_use(IRuntime const& runtime, Files const& files, Wait const& in_use,
                              Wait const& wait) const;
    Result<Mapping> settings_of_core(IRuntime const& runtime, Wait const& wait) const;
    // What has come is used, even if something else hasn't.
    struct Downloaded {
        bool is_new = false;
        Files failed;  // for one of these reasons
        std::vector<std::string> reasons;
        std::set<std::string> hosts;

        // Its fault names only what is missing altogether.
        Failure failure(Files const& missing) const;
    };
    Result<Downloaded> download(IRuntime const& runtime, Files const& files, Wait const& wait) const;
    Result<std::string> fetch(std::string const& address, Wait const& wait) const;
    // Returns whether there was anything new.
    Result<bool> download_file(Mapping const& config, std::string const& name, std::string const& address,
                               Wait const& wait) const;

    Needs const needs_;
    std::mutex mutex_;  // for these two
    std::shared_ptr<IRuntime const> checked_;
    std::shared_ptr<Wait const> in_use_;  // ends once the core runs with another one than `checked_`
    TriggeredTask check_;
};

}  // namespace tolmo
