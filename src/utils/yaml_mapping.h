// YAML files that users and subscriptions bring, as a generic mapping.
//
//     auto config = TRY(read_mapping(profile_file, post_notice, read_core_yaml));
//
// Besides reading them, this applies merge keys (`<<`) and mends a common mistake: a `short-id` of
// digits alone is a text, though it stands there without quotes.
#pragma once

#include <filesystem>
#include <functional>

#include "base/failure.h"
#include "data/yaml.h"

namespace tolmo {

// Tells the page about a syntax error.
using PostNotice = std::function<void(std::string_view key, Failure const& problem)>;

// How a text is read: `read_yaml` for the program's own files, `read_core_yaml` for what is meant for the core.
using YamlReading = Result<Value> (*)(std::string_view text);

// `file` only serves messages.
Result<Mapping> parse_yaml_mapping(std::string_view text, std::filesystem::path const& file,
                                   PostNotice const& post_notice, YamlReading read = read_yaml);

Result<Mapping> read_mapping(std::filesystem::path const& file, PostNotice const& post_notice,
                             YamlReading read = read_yaml);

}  // namespace tolmo
