// A log file that is set aside when it has grown to its size.
//
// Lines go to "latest.log" (with a name: "sidecar_latest.log"). A full file is renamed after the
// moment of its last line, "2025-03-01_08-05-09.log", and only the newest few of these stay. What
// an earlier run left behind is set aside too: it may explain a crash.
#pragma once

#include <ctime>
#include <filesystem>
#include <string>
#include <string_view>

#include "base/descriptor.h"
#include "base/failure.h"

namespace tolmo {

struct LogRotation {
    std::uint64_t max_size_kib = 128;  // 0 means this default as well
    std::size_t max_files = 8;         // those set aside, without the current one
};

// For one thread.
class RotatingFile {
public:
    RotatingFile(std::filesystem::path folder, std::string name)
        : folder_(std::move(folder)), name_(std::move(name)) {}

    // Begins an empty current file.
    Result<> open(LogRotation const& rotation);
    // Writes whole lines, in as many files as they take.
    Result<> write(std::string_view lines, LogRotation const& rotation);

private:
    std::filesystem::path path(std::string_view infix) const;
    void set_current_aside();
    void remove_oldest(std::size_t max_files) const;

    std::filesystem::path const folder_;
    std::string const name_;
    Descriptor file_;
    std::uint64_t size_ = 0;
    std::time_t last_stamp_ = 0;
};

}  // namespace tolmo
