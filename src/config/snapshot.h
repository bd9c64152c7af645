// Files of the configuration as they were before a change, to be put back if it fails.
//
//     ConfigSnapshot snapshot;
//     TRY(snapshot.add(TRY(tolmo_config_path())));
//     auto const changed = change_the_files();
//     if (!changed) TRY(snapshot.restore());
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/failure.h"

namespace tolmo {

class ConfigSnapshot {
public:
    // Fails only if the file is there and can't be read.
    Result<> add(std::filesystem::path const& file);

    // Tries every file, and fails with all that went wrong.
    Result<> restore() const;

private:
    struct Entry {
        std::filesystem::path file;
        std::optional<std::string> content;  // none if there was no file
        bool is_foreign;                     // not taken over by the program, see base/user_file.h
    };
    std::vector<Entry> entries_;
};

}  // namespace tolmo
