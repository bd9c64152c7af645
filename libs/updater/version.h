// Versions as Semantic Versioning 2.0.0 writes and orders them.
//
//     if (should_offer_update(TRY(parse_version("2.6.0")), TRY(parse_version("2.6.1")))) …
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "base/failure.h"

namespace tolmo::updater {

struct Version {
    std::array<std::uint64_t, 3> numbers{};
    std::vector<std::string> pre_release, build;
};

Result<Version> parse_version(std::string_view text);

// True for a greater version; build metadata breaks a tie. A build such as 2.6.0+abc is also replaced by
// the plain release of its number.
bool should_offer_update(Version const& current, Version const& remote);

}  // namespace tolmo::updater
