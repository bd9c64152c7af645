// Notices that files are written or replaced, by any program:
//
//     auto changes = TRY(FileChanges::follow({config / "dconf/user", config / "kioslaverc"}));
//     while (changes.wait_for_next(wait)) …                    // and read them
#pragma once

#include <filesystem>
#include <set>
#include <vector>

#include "base/descriptor.h"
#include "base/wait.h"

namespace tolmo {

class FileChanges {
public:
    // A file needn't exist, but its folder must: others are left out.
    static Result<FileChanges> follow(std::vector<std::filesystem::path> const& files);
    // Whether there has been one since the last call, or is before `wait` ends.
    bool wait_for_next(Wait const& wait);

private:
    explicit FileChanges(Descriptor events) : events_(std::move(events)) {}

    Descriptor events_;
    std::set<std::pair<int, std::string>> watched_;  // by folder and name
};

}  // namespace tolmo
