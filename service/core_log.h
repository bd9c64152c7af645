// What one session's core has written: its last lines, and files in root's folder. Any thread may call.
#pragma once

#include <mutex>

#include "brask-tolmo-logging/core_log_buffer.h"
#include "tracing-marlow/rotating_file.h"

namespace tolmo::service {

class CoreLog {
public:
    // Each user's files have a name of their own.
    CoreLog(uid_t user, LogRotation rotation);

    void write(std::string_view line);
    void set_rotation(LogRotation rotation);

    std::vector<std::string> last_lines() const { return last_lines_.snapshot(); }
    // The current file, or its end if it is large.
    Result<std::string> snapshot() const;

private:
    std::string const name_;
    CoreLogBuffer last_lines_;
    mutable std::mutex mutex_;
    LogRotation rotation_;
    RotatingFile file_;
};

}  // namespace tolmo::service
