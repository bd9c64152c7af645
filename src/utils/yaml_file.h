// Records in YAML files of their own.
//
//     auto settings = TRY(read_yaml<Settings>(file));
//     TRY(save_yaml(file, settings, "# Nimbro Config"));
//
// Other code sorts the failures by their words. What can only be read as a whole mapping goes through
// read_mapping (utils/yaml_mapping.h).
#pragma once

#include "base/linked_file.h"
#include "data/record.h"
#include "data/yaml.h"

namespace tolmo {

Result<std::string> read_yaml_text(std::filesystem::path const& file);

template <class T, std::same_as<std::filesystem::path> Path>
Result<T> read_yaml(Path const& file) {
    auto text = TRY(read_yaml_text(file));
    return read_yaml<T>(std::string_view(text)).context("failed to parse YAML file {}", shown(file));
}

// The header is a comment that becomes the first line, followed by an empty one. The file holds its old or
// its new content whatever happens meanwhile.
template <class T>
Result<> save_yaml(std::filesystem::path const& file, T const& record, std::string_view header = {}) {
    Result<std::string> text = write_yaml(record);
    return save_behind_link(file, TRY(std::move(text)), {.header = header});
}

// Saves the record only if there is no such file by now; else that stays as it is.
template <class T>
Result<> create_yaml(std::filesystem::path const& file, T const& record, std::string_view header) {
    Result<std::string> text = write_yaml(record);
    TRY(create_file_atomically(file, TRY(std::move(text)), {.header = header}));
    return {};
}

}  // namespace tolmo
