/*
 * Routes log events, escaped exceptions and std::terminate to a console and two log files. init
 * publishes the object in `running` and installs a sink; each event then passes the filter, goes
 * to the console and, if that file is open, to app_log_. Sidecar lines skip the filter and go
 * straight to sidecar_log_. A settings change replaces the whole sink with one that holds a new
 * filter.
 */
#include "brask-tolmo-logging/logging_state.h"

#include <cstdlib>
#include <exception>

#include "base/threads.h"
#include "brask-tolmo-logging/log.h"
#include "tracing-marlow/console.h"
#include "tracing-marlow/filter.h"

namespace tolmo {

namespace {

// For the end of the program by an exception, where no service can be asked.
std::atomic<LoggingState*> running = nullptr;

// Flushes at once, because after a terminate the process ends before the writers would finish on
// their own.
void log_panic(std::string_view place, std::string_view text) {
    log_error(LogCategory::System, "Panic occurred at {}: {}", place, text);
    if (auto* logging = running.load()) logging->flush_log_writers();
}

void log_escaped(std::exception_ptr const& exception, std::source_location task) {
    log_panic(fmt::format("{}:{}", task.file_name(), task.line()), exception_text(exception));
}

// Read during static initialization, before init installs log_termination, so that the former
// handler can still be called.
std::terminate_handler const end_program = std::get_terminate();

[[noreturn]] void log_termination() {
    // Null if std::terminate was called with no exception in flight; the line then names
    // std::terminate itself.
    auto exception = std::current_exception();
    log_panic(fmt::format("thread {}", thread_name()),
              exception ? exception_text(exception) : "std::terminate");
    end_program();
    // Reached only if the former handler returns, which a [[noreturn]] function must not pass on.
    std::abort();
}

}  // namespace

std::string LoggingError::message() const {
    if (auto const* pipeline = std::get_if<logging_error::Pipeline>(this)) return pipeline->reason;
    if (auto const* sidecar = std::get_if<logging_error::Sidecar>(this)) return sidecar->reason;
    return "failed to get tracing pipeline, make sure it init";
}

Result<> LoggingState::init(LoggingConfig config) {
    if (auto const* variable = std::getenv(log_variable)) directives_ = variable;
    console_ = config.console;
    auto app_log = LogFile::open(config.app_logs_dir, "", config.rotation, "tracing-marlow-writer");
    if (app_log) app_log_ = app_log.take();

    // Must precede the reload, which does nothing unless `running` is this object.
    running = this;
    // A level from the environment wins only here; later reloads use the level they are given,
    // with the same directives.
    reload_tracing_filter(level_override(directives_).value_or(config.level));
    report_exceptions_to(log_escaped);
    std::set_terminate(log_termination);
    // Reported only after the sink and the handlers are in place, so the console works without the
    // file. The sidecar log is not opened in this case.
    if (!app_log) return LoggingError(logging_error::Pipeline{app_log.failure().full()});

    auto sidecar_log =
        LogFile::open(config.sidecar_logs_dir, "sidecar", config.rotation, "sidecar-log-writer");
    if (!sidecar_log) return LoggingError(logging_error::Sidecar{sidecar_log.failure().full()});
    sidecar_log_ = sidecar_log.take();
    return {};
}

LoggingState::~LoggingState() {
    if (running.exchange(nullptr)) report_exceptions_to({});
    // The sink captures `this`, so it has to go before the members are destroyed.
    send_log_events_to({}, LogLevel::Off);
}

void LoggingState::reload_tracing_filter(LogLevel level) {
    if (running != this) return;
    LogFilter filter(level, directives_);
    // Taken before the filter is moved into the sink below.
    auto most_verbose = filter.most_verbose();
    send_log_events_to(
        [this, filter = std::move(filter)](LogEvent const& event) {
            if (!filter.passes(event.level, event.target)) return;
            write_console_line(console_, event);
            if (app_log_) app_log_->add(fmt::format("{} {}", level_name(event.level), event.text));
        },
        most_verbose);
}

Result<> LoggingState::update_rotation(LogRotation rotation) {
    if (!app_log_) return LoggingError(logging_error::PipelineUnavailable{});
    app_log_->rotate_by(rotation);
    if (sidecar_log_) sidecar_log_->rotate_by(rotation);
    return {};
}

void LoggingState::write_sidecar_line(std::string_view text) {
    if (sidecar_log_) sidecar_log_->add(text);
}

void LoggingState::flush_log_writers() {
    if (app_log_) app_log_->flush();
    if (sidecar_log_) sidecar_log_->flush();
}

}  // namespace tolmo
