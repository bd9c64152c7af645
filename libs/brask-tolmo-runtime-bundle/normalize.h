// Every remote provider of a configuration gets a file that it may write, and a dashboard its own folder.
#pragma once

#include "brask-tolmo-runtime-bundle/destination.h"
#include "data/value.h"

namespace tolmo {

// Two providers that download from different addresses into one file get files of their own, and so does one whose file
// would lie where the core, a node or a dashboard keeps its own. All other paths stay as they are written.
//
// The same path in another profile may stand for another address, whose nodes this one must not show. So
// `origins` keeps for each file a digest of the address that had it first, across all configurations. Only in the user's
// own profile, a provider of type "file" reads any file that it names: one that was downloaded may be edited so.
// Fails only when the config root can't be read.
Result<> normalize_runtime_providers(Mapping& config, std::filesystem::path const& config_root,
                                     Mapping& origins, bool is_users_own = false);

}  // namespace tolmo
