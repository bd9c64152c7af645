// The program's log files: "latest.log" with all that the program logs, and "sidecar_latest.log"
// with what the core prints while it runs as our child. `app` owns the one LoggingState.
#pragma once

#include <memory>

#include <unistd.h>

#include "data/record.h"
#include "tracing-marlow/event.h"
#include "tracing-marlow/log_file.h"

namespace tolmo {

struct LoggingConfig {
    LogLevel level = LogLevel::Info;  // the environment's BRASK_TOLMO_LOG overrides it at start
    std::filesystem::path app_logs_dir;
    std::filesystem::path sidecar_logs_dir;
    LogRotation rotation;
    int console = STDOUT_FILENO;  // where log lines are shown too
};

namespace logging_error {
// The application log can't be opened.
struct Pipeline {
    std::string reason;
    static constexpr auto fields = std::array{field<&Pipeline::reason>().unnamed()};
};
// The log of the core's output can't be opened.
struct Sidecar {
    std::string reason;
    static constexpr auto fields = std::array{field<&Sidecar::reason>().unnamed()};
};
// There is no application log whose limits could be changed.
struct PipelineUnavailable {};
}  // namespace logging_error

// Every failure of LoggingState.
struct LoggingError
    : std::variant<logging_error::Pipeline, logging_error::Sidecar, logging_error::PipelineUnavailable> {
    using variant::variant;
    std::string message() const;
};

class LoggingState {
public:
    LoggingState() = default;
    ~LoggingState();
    LoggingState(LoggingState const&) = delete;
    LoggingState& operator=(LoggingState const&) = delete;

    // Once, before other threads use this object. From now on log lines are written, first the
    // errors that came too early; exceptions that reach the edge of a task or end the program are
    // logged as well. Where a file can't be opened, the console still shows the lines.
    Result<> init(LoggingConfig config);

    // After a change of the settings.
    void reload_tracing_filter(LogLevel level);
    Result<> update_rotation(LogRotation rotation);

    // Without a log file the line is lost.
    void write_sidecar_line(std::string_view text);

    // Waits until all lines are in their files, at most two seconds for each. Call it before `_exit`.
    void flush_log_writers();

private:
    std::unique_ptr<LogFile> app_log_, sidecar_log_;
    std::string directives_;
    int console_ = STDOUT_FILENO;
};

}  // namespace tolmo
