// A user's home folder of a test's own.
#pragma once

#include <fstream>
#include <set>

#include "base/files.h"
#include "platform/folders.h"
#include "tests/support/temporary_environment.h"
#include "tests/support/temporary_folder.h"
#include "utils/dirs.h"

namespace tolmo {

// Points the XDG variables at a temporary folder while it lives, and reads and writes files below
// what `app_home_dir()` then returns. That path is asked for anew on each access, not stored.
class TemporaryHome {
public:
    // The members are already initialized here, so the variables are set before the path is asked
    // for.
    TemporaryHome() { make_private_folder(app_home_dir().take()).take(); }

    std::filesystem::path operator/(std::string_view name) const { return app_home_dir().take() / name; }

    void write(std::string_view name, std::string_view content) const {
        create_directories((*this / name).parent_path());
        std::ofstream(*this / name) << content;
    }
    std::string read(std::string_view name) const { return read_bytes(*this / name).take(); }

    // Direct entries, without what is in subfolders. The set sorts them, as a directory has no
    // fixed order.
    std::set<std::string> names() const {
        std::set<std::string> names;
        for (auto const& entry : std::filesystem::directory_iterator(app_home_dir().take()))
            names.insert(entry.path().filename());
        return names;
    }

private:
    // Must stay before `environment_`, which takes its path; the variables are also restored
    // before the folder is deleted.
    TemporaryFolder folder_;
    TemporaryEnvironment environment_{{"XDG_DATA_HOME", folder_.path().c_str()},
                                      {"XDG_RUNTIME_DIR", folder_.path().c_str()},
                                      {"LANGUAGE", "en"}};
};

}  // namespace tolmo
