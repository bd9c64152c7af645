// Keeps the data folder's copies of the service core's downloads up to date, so that a check of a
// configuration, or a later sidecar, finds them.
//
//     files.prepare_validation_files_by_service(wait);    // the geodata files, now
//     files.request_provider_cache_sync(15s);             // the providers' caches, in the background
//
// Without an owner session nothing happens. A local file is only ever replaced by a complete copy.
#pragma once

#include "core/service/provider_sync_policy.h"

namespace tolmo {

class Config;
class OwnerSessions;
class RunState;
class ServiceClient;
namespace corelink {
class Mihomo;
}

class ServiceFiles {
public:
    struct Needs {
        ServiceClient& client;
        OwnerSessions& sessions;
        RunState& run_state;
        Config& config;
        corelink::Mihomo& core;
    };
    explicit ServiceFiles(Needs needs);

    // Replaces each local geodata file of which the service has a newer one. Failures are only logged.
    void prepare_validation_files_by_service(Wait const& wait);

    // Neither waits. A request never postpones an earlier one.
    void request_provider_cache_sync(Duration delay);
    void sync_runtime_providers();  // soon, if the service runs the core

private:
    // One run. Takes the lifecycle lock to replace the files.
    Result<ProviderSyncCounts> sync_runtime_providers_by_service(Wait const& wait);

    Needs const needs_;
    ScheduledTask<ProviderSyncPolicy> provider_sync_;
};

}  // namespace tolmo
