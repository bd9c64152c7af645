// A folder of a test's own, gone with its owner.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>

#include "base/system_error.h"

namespace tolmo {

// Creates an empty folder with a unique name among the system's temporary files, and deletes it
// with all its content on destruction; a copy would delete it a second time, so there is none.
class TemporaryFolder {
public:
    TemporaryFolder() {
        auto name = (std::filesystem::temp_directory_path() / "tolmo-XXXXXX").string();
        // Replaces the X's in place.
        if (!mkdtemp(name.data())) throw std::system_error(errno, std::generic_category(), name);
        path_ = name;
    }
    ~TemporaryFolder() {
        // Takes the error, so that the destructor doesn't throw.
        std::error_code failed;
        std::filesystem::remove_all(path_, failed);
    }
    TemporaryFolder(TemporaryFolder const&) = delete;
    TemporaryFolder& operator=(TemporaryFolder const&) = delete;

    std::filesystem::path const& path() const { return path_; }

private:
    std::filesystem::path path_;
};

}  // namespace tolmo
