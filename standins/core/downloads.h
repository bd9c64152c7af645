// What the core fetches for itself: geo data for its rules, and the page of "external-ui".
#pragma once

#include <filesystem>
#include <string_view>

#include "base/failure.h"
#include "base/wait.h"
#include "data/value.h"

namespace tolmo::standin {

// Only from addresses that the configuration names; the real core has others built in. Without one, the data
// counts as there, since tests have no network. Takes up to 90 seconds, and fails in the core's words.
Result<> fetch_geo_data(std::string_view rule_type, Value const& config, std::filesystem::path const& folder);

// Only into an empty folder. A failure is none for the core.
void fetch_page(Value const& config, std::filesystem::path const& folder, Wait const& wait);
// In the place of all that lies there. What the address sends is the page itself, not an archive.
Result<> replace_page(Value const& config, std::filesystem::path const& folder, Wait const& wait);
// The page `name` below "external-ui", or a list of the files there.
std::string show_page(Value const& config, std::filesystem::path const& folder, std::string const& name);

}  // namespace tolmo::standin
