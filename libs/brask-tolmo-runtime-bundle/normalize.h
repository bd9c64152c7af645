// Every remote provider of a configuration gets a file that it may write.
#pragma once

#include <span>

#include "brask-tolmo-runtime-bundle/destination.h"
#include "data/value.h"

namespace tolmo {

// Two providers that download from different addresses into one file get files of their own, and so
// does one that would overwrite the program's files: `own_names` are the files and folders at the top
// of the config root that no download may touch. All other paths stay as they are written. An "external-ui"
// that would publish these files is removed.
//
// The same path in another profile may stand for another address, whose nodes this one must not show. So
// `origins` keeps for each file a digest of the address that had it first, across all configurations.
// Fails only when the config root can't be read.
Result<> normalize_runtime_providers(Mapping& config, std::filesystem::path const& config_root,
                                     std::span<std::string_view const> own_names, Mapping& origins);

}  // namespace tolmo
