// Keeps one downloaded package of the program, with its version, until the user installs it. Writing and
// loading need UpdateControl's cache lock.
//
//     TRY(write_update_cache(update.version, package));
//     if (auto const cached = load_cached_package(updater, update)) …
#pragma once

#include "updater/updater.h"

namespace tolmo {

Result<> write_update_cache(std::string const& version, std::string_view package);

// The package, if it is the offered version's and its signature holds. Any other cache is removed.
std::optional<std::string> load_cached_package(updater::Updater const& updater,
                                               updater::OfferedUpdate const& update);

// A failure is only logged.
void clear_update_cache();

}  // namespace tolmo
