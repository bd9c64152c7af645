// A new build of the core, unpacked beside the one that it is to replace and shown to run.
//
//     auto staged = TRY(StagedCore::unpack(managed, package, "v1.19.10", wait));
//     TRY(staged.replace_core_binary(managed));
//
// The staging file goes with this object, unless it has taken the core's place.
#pragma once

#include <filesystem>

#include "base/wait.h"

namespace tolmo {

// The third word of what the core prints for "-v".
Result<std::string> read_core_version(std::filesystem::path const& core, Wait const& wait);

// Whether a text from the release site may become part of an address.
bool is_usable_core_version(std::string_view text);

class StagedCore {
public:
    // The package is a gzipped executable, or a ZIP archive whose first entry is one.
    static Result<StagedCore> unpack(std::filesystem::path const& managed_core, std::string_view package,
                                     std::string_view expected_version, Wait const& wait);
    StagedCore(StagedCore&& other) noexcept : path_(std::exchange(other.path_, {})) {}
    ~StagedCore();

    // One rename, which also works while the old core runs. After a failure the old file is untouched.
    Result<> replace_core_binary(std::filesystem::path const& managed_core) const;

    // Removes the staging files that a killed run has left beside this core. Only while no upgrade runs.
    static void remove_leftovers(std::filesystem::path const& managed_core);

private:
    explicit StagedCore(std::filesystem::path path) : path_(std::move(path)) {}

    std::filesystem::path path_;
};

}  // namespace tolmo
