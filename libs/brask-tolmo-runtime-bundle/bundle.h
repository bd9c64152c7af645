// The files that a runtime configuration needs when the companion service runs the core: it does so
// from a folder of its own, without access to the user's.
#pragma once

#include <vector>

#include "brask-tolmo-runtime-bundle/destination.h"
#include "data/value.h"

namespace tolmo {

// A file that the service copies into its folder.
struct RuntimeAsset {
    std::string source;  // absolute
    std::string destination;
    bool operator==(RuntimeAsset const&) const = default;
};

// A provider whose file the core downloads there.
struct RemoteRuntimeProvider {
    std::string name;  // empty if the key is not a string
    std::string url;
    std::string section;  // "proxy-providers" or "rule-providers"
    std::string destination;
    bool operator==(RemoteRuntimeProvider const&) const = default;
};

struct ServiceRuntimeBundle {
    std::vector<RuntimeAsset> assets;
    std::vector<RemoteRuntimeProvider> remote_providers;
    Mapping config;  // names its files by their destinations
};

// Of a normalized configuration (normalize.h). Unavailable local files are left to the core, with a warning in the log.
Result<ServiceRuntimeBundle> build_service_runtime_bundle(Mapping config,
                                                          std::filesystem::path const& config_root);
// The bundle of a runtime configuration file.
Result<ServiceRuntimeBundle> load_service_runtime_bundle(std::filesystem::path const& file,
                                                         std::filesystem::path const& config_root);

// Only the remote providers, by the same rules.
Result<std::vector<RemoteRuntimeProvider>> collect_remote_providers(Mapping const& config,
                                                                    std::filesystem::path const& config_root);

}  // namespace tolmo
