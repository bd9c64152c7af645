// A log file with a thread of its own, so that no logging thread waits for the disk.
#pragma once

#include <condition_variable>
#include <mutex>
#include <thread>

#include "tracing-marlow/rotating_file.h"

namespace tolmo {

class LogFile {
public:
    // With an empty name the current file is "latest.log".
    static Result<std::unique_ptr<LogFile>> open(std::filesystem::path folder, std::string name,
                                                 LogRotation rotation, std::string thread_name);
    // Writes out what is left.
    ~LogFile();

    // Adds a line after the time in brackets. It reaches the disk within half a second. If the disk
    // can't keep up, the line is lost.
    void add(std::string_view text);
    // Writes out all lines so far; false if the disk took longer than two seconds.
    bool flush();
    // Applies from the next line on.
    void rotate_by(LogRotation rotation);

private:
    LogFile(std::filesystem::path folder, std::string name, LogRotation rotation)
        : file_(std::move(folder), std::move(name)), rotation_(rotation) {}
    void run();
    void put_time();

    RotatingFile file_;  // the thread's

    std::mutex mutex_;
    std::condition_variable wanted_, written_;
    LogRotation rotation_;
    std::string waiting_;
    std::uint64_t added_bytes_ = 0, written_bytes_ = 0;
    bool hurry_ = false;
    bool ending_ = false;
    std::int64_t time_made_for_ = 0;  // in milliseconds
    std::string time_;

    std::thread thread_;
};

}  // namespace tolmo
