// The parts of a configuration. read_config() in config_check.h reads the whole.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "base/failure.h"
#include "data/value.h"

namespace tolmo::standin {

// A fault in a configuration that crashes the real core: exit code 2, the reason on standard error alone.
struct Panic {
    std::string reason;
    std::string message() const { return "panic: " + reason; }
};

// The entries of a list or mapping in a configuration; none if it is something else.
List list_in(Value const& config, std::string_view key);
Mapping mapping_in(Value const& config, std::string_view key);
// A text, or a number as it is written; otherwise empty.
std::string text_of(Value const& value);
std::string text_in(Value const& mapping, std::string_view key);

// An empty text has one empty part.
std::vector<std::string_view> split(std::string_view text, char separator);

// Where a file that the configuration names lies; fails for a place outside of `folder`.
Result<std::filesystem::path> file_in(std::filesystem::path const& folder, std::string const& path);

}  // namespace tolmo::standin
