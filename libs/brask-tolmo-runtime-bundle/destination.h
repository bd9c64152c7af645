// Where the files that a runtime configuration names lie, and what they are called once the core
// runs from another folder.
//
// The config root is the folder in which the core runs as our own child, always in canonical form. A
// destination is a file's name relative to the folder in which the core runs: normal components
// joined by "/", never empty. Configurations are written for Windows as often as for Linux, so "\"
// counts as "/" in whatever becomes a destination, before anything is checked.
#pragma once

#include <array>
#include <filesystem>
#include <string>
#include <string_view>
#include <unordered_set>

#include "base/files.h"
#include "data/record.h"

namespace tolmo {

struct RuntimeBundleError {
    enum class Kind {
        Io,
        ReadRuntimeConfig,
        ParseRuntimeConfig,
        LocalProviderUnavailable,
        LocalProviderOutsideRoot,
        PathOutsideRoot,
        LocalDestinationTraversal,
        LocalDestinationEmpty,
    };
    Kind kind;
    std::string subject = "";  // the path or destination concerned
    std::string source = "";   // the text of the failure that caused it, if any

    std::string message() const;
};
DebugForm debug_form(RuntimeBundleError const& error);

// A RuntimeBundleError over its cause.
Failure bundle_failure(RuntimeBundleError::Kind kind, std::string subject, Failure const& cause);

// The destinations that are taken within one operation.
using ClaimedDestinations = std::unordered_set<std::string>;

// The geodata files: as they are shipped, then as the core names those that it downloads.
inline constexpr std::array<std::string_view, 8> runtime_geodata_files = {
    "Country.mmdb", "ASN.mmdb", "geoip.dat",   "geosite.dat",
    "geoip.metadb", "geoip.db", "GeoSite.dat", "GeoIP.dat"};

// canonical_path, failing with an `Io` error.
Result<std::filesystem::path> resolve_existing(std::filesystem::path const& path);

// A local provider's file in canonical form; it exists and lies below the root.
Result<std::filesystem::path> resolve_local_provider(std::filesystem::path const& root,
                                                     std::string_view path);

// The destination that a relative path stands for.
Result<std::string> runtime_destination(std::string_view path);
// The destination of a canonical path below the root.
Result<std::string> destination_below(std::filesystem::path const& root, std::filesystem::path const& path);

// Claims and returns a unique replacement for `name`, in the same folder and with the same extension. The
// same data gives the same name, unless that is already claimed.
std::string hashed_destination(std::string_view name, std::string_view data, ClaimedDestinations& claimed);

}  // namespace tolmo
