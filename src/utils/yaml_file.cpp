#include "utils/yaml_file.h"

namespace tolmo {

Result<std::string> read_yaml_text(std::filesystem::path const& file) {
    // If it can't be looked at, reading it fails with the reason.
    std::error_code error;
    if (!std::filesystem::exists(file, error) && !error) return fail("file not found \"{}\"", shown(file));
    return read_text(file).context("failed to read YAML file {}", shown(file));
}

}  // namespace tolmo
