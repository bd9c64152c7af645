// The built programs, copied to a folder in which a test may replace them.
#pragma once

#include "tests/support/shell_script.h"
#include "tests/support/temporary_folder.h"

namespace tolmo {

// build/PRESET
inline std::filesystem::path built_programs() {
    return std::filesystem::read_symlink("/proc/self/exe").parent_path();
}

class InstalledCopy {
public:
    InstalledCopy() {
        sh(built_programs(), "cp brask-tolmo-driver brask-tolmo-[gps]* tolmo-mihomo* " + path().string());
    }

    std::filesystem::path const& path() const { return folder_.path(); }
    std::string driver() const { return path() / "brask-tolmo-driver"; }
    // Staging and rollback files are hidden ones.
    std::string hidden_files() const { return sh(path(), "find . -maxdepth 1 -name '.?*'"); }

private:
    TemporaryFolder folder_;
};

}  // namespace tolmo
