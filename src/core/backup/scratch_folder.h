// A private folder for an archive that is being built, downloaded or unpacked. Archives hold subscription
// tokens, so they never go to the shared temporary folder. It is removed with its owner.
//
//     auto scratch = TRY(ScratchFolder::create());
//     TRY(write_to(scratch.path() / "a.zip"));
#pragma once

#include <filesystem>

#include "base/failure.h"

namespace tolmo {

class ScratchFolder {
public:
    static Result<ScratchFolder> create();
    ScratchFolder(ScratchFolder&& other) noexcept : path_(std::exchange(other.path_, {})) {}
    ~ScratchFolder();

    std::filesystem::path const& path() const { return path_; }

    // Removes what a killed run has left. Only while no scratch folder is in use.
    static void remove_leftovers();

private:
    explicit ScratchFolder(std::filesystem::path path) : path_(std::move(path)) {}

    std::filesystem::path path_;
};

}  // namespace tolmo
