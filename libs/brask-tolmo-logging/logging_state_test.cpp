/*
 * Runs LoggingState against a temporary folder and reads back what reached the log files and a
 * file that stands for the console. The tests go through start, level changes, a log folder that
 * can't be made, concurrent writers, and exceptions that leave a task or end the process. Files
 * are read after a flush, either an explicit one or the one that logging a panic does itself. The
 * last test covers CoreLogBuffer on its own.
 */
#include "brask-tolmo-logging/logging_state.h"

#include <fstream>

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/threads.h"
#include "brask-tolmo-logging/core_log_buffer.h"
#include "brask-tolmo-logging/log.h"
#include "tests/support/temporary_folder.h"

namespace tolmo {
namespace {

using testing::ContainsRegex;
using testing::HasSubstr;

class Logging : public testing::Test {
protected:
    LoggingConfig config() const {
        return {.level = LogLevel::Info,
                .app_logs_dir = folder_.path(),
                .sidecar_logs_dir = folder_.path() / "sidecar",
                .console = console_.get()};
    }
    // A file that can't be opened reads as empty text, so a missing log shows up as a failed match
    // and not as an error here.
    std::string text_of(std::filesystem::path const& file) const {
        std::ifstream stream(folder_.path() / file);
        return {std::istreambuf_iterator(stream), {}};
    }

    TemporaryFolder folder_;
    // Declared after folder_, because its path comes from there; it is also closed before the
    // folder is destroyed.
    Descriptor console_{open((folder_.path() / "console").c_str(), O_WRONLY | O_CREAT, 0600)};
};

TEST_F(Logging, WritesWhatTheSettingsAsk) {
    LoggingState logging;
    // Before init there is no application log, so this takes the PipelineUnavailable path.
    EXPECT_EQ(logging.update_rotation({}).failure().message(),
              "failed to get tracing pipeline, make sure it init");
    logging.write_sidecar_line("lost");
    // Logged before init, yet expected as the first line of latest.log.
    log_error(LogCategory::Config, "an early error");
    ASSERT_TRUE(logging.init(config()));

    log_debug(LogCategory::Core, "unwanted");
    log_warn(LogCategory::Core, "started");
    logging.reload_tracing_filter(LogLevel::Debug);
    log_debug(LogCategory::Core, "wanted");
    logging.write_sidecar_line("from the core");
    logging.flush_log_writers();
    // "unwanted" is absent because the level was still Info when it was logged; "wanted" came
    // after the switch to Debug.
    EXPECT_THAT(text_of("latest.log"), testing::MatchesRegex("\\[.{23}\\] ERROR \\[Config\\] an early error\n"
                                                             "\\[.{23}\\] WARN \\[Core\\] started\n"
                                                             "\\[.{23}\\] DEBUG \\[Core\\] wanted\n"));
    EXPECT_THAT(text_of("sidecar/sidecar_latest.log"), testing::MatchesRegex("\\[.{23}\\] from the core\n"));
    // The leading line break matches because the early error's line stands before this one. The
    // console form differs from the file's: it pads the level to five characters and adds the
    // source place and the thread.
    EXPECT_THAT(
        text_of("console"),
        ContainsRegex("\n[0-9:]{8}\\.[0-9]{3} WARN  libs/brask-tolmo-logging/logging_state_test.cpp:[0-9]+ "
                      "T\\{main\\} \\[Core\\] started\n"));
}

TEST_F(Logging, ShowsLinesThatHaveNoFile) {
    auto without_folder = config();
    // No folder can be created under /proc, so opening the application log fails.
    without_folder.app_logs_dir = "/proc/nowhere";
    LoggingState logging;
    auto const started = logging.init(without_folder);
    ASSERT_FALSE(started);
    EXPECT_THAT(debug_text(*started.failure().find<LoggingError>()), testing::StartsWith("Pipeline(\""));
    // init has failed, but its sink is installed, so the line still reaches the console.
    log_error(LogCategory::Setup, "the disk is gone");
    EXPECT_THAT(text_of("console"), HasSubstr("[Setup] the disk is gone\n"));
}

TEST_F(Logging, TheEnvironmentSetsTheFirstLevel) {
    // The spaces and the capital letter check that the level is read leniently.
    setenv("BRASK_TOLMO_LOG", " Error ", 1);
    LoggingState logging;
    ASSERT_TRUE(logging.init(config()));
    // init has copied the value, so the variable can go before other tests start.
    unsetenv("BRASK_TOLMO_LOG");
    EXPECT_FALSE(log_enabled(LogLevel::Warn));
    // The reload gets past the Error level that the environment set, as that one counts only at
    // start.
    logging.reload_tracing_filter(LogLevel::Info);
    EXPECT_TRUE(log_enabled(LogLevel::Info));
}

// Four threads write 500 lines each to both logs, so each folder must hold 4 * 500 = 2000 lines in
// the end.
TEST_F(Logging, LosesNothingWhileSettingsChange) {
    LoggingState logging;
    ASSERT_TRUE(logging.init(config()));
    {
        std::vector<std::jthread> threads;
        for (int thread = 0; thread < 4; ++thread)
            threads.emplace_back([&] {
                for (int i = 0; i < 500; ++i) {
                    log_info(LogCategory::Core, "line");
                    logging.write_sidecar_line("line");
                }
            });
        for (std::size_t i = 1; i <= 50; ++i) {
            // Info and Trace both let info lines pass, so a line that is missing was lost in the
            // exchange of sinks, not filtered.
            logging.reload_tracing_filter(i % 2 ? LogLevel::Info : LogLevel::Trace);
            // The size limit moves from 1 to 50 KiB to force rotations, while 1000 files are
            // enough that no old one is deleted and its lines go uncounted.
            EXPECT_TRUE(logging.update_rotation({.max_size_kib = i, .max_files = 1000}));
        }
    }
    // The threads were joined at the end of the block above, so no line can follow this flush.
    logging.flush_log_writers();
    for (auto const& folder : {folder_.path(), folder_.path() / "sidecar"}) {
        std::ptrdiff_t lines = 0;
        for (auto const& file : std::filesystem::directory_iterator(folder)) {
            // Rotated files count too. In the application's folder the "sidecar" directory and
            // "console" lack the ".log" extension and add nothing.
            auto text = file.path().extension() == ".log" ? text_of(file.path()) : "";
            lines += std::ranges::count(text, '\n');
        }
        EXPECT_EQ(lines, 2000) << folder;
    }
}

TEST_F(Logging, TellsWhichTaskThrew) {
    LoggingState logging;
    ASSERT_TRUE(logging.init(config()));
    {
        ThreadPool pool("test");
        pool.run([] { throw std::runtime_error("a bug"); });
        // Not a std::exception, so there is no message to show and a fixed text is expected.
        pool.run([] { throw 7; });
    }
    // No flush is needed here: log_panic flushes after each line.
    auto log = text_of("latest.log");
    EXPECT_THAT(
        log,
        ContainsRegex("\\] ERROR \\[System\\] Panic occurred at .*logging_state_test.cpp:[0-9]+: a bug\n"));
    EXPECT_THAT(log, HasSubstr(": Unknown panic payload\n"));
}

TEST_F(Logging, TellsWhyTheProgramEnded) {
    auto end_by_exception = [&] {
        LoggingState logging;
        if (logging.init(config())) std::thread([] { throw std::runtime_error("a bug"); }).join();
    };
    // The death test runs in a child process. The console is a file here, so the "a bug" on stderr
    // comes from the former terminate handler, which log_termination calls last.
    EXPECT_DEATH(end_by_exception(), "a bug");
    // The parent reads what the child flushed before it died.
    EXPECT_THAT(text_of("latest.log"), HasSubstr("ERROR [System] Panic occurred at thread unnamed: a bug\n"));
}

TEST(CoreLogBuffer, KeepsTheLastHundredLines) {
    CoreLogBuffer buffer;
    // One line more than the buffer keeps, so "1" drops out and "2" becomes the first.
    for (int i = 1; i <= 101; ++i) buffer.push(std::to_string(i));
    auto lines = buffer.snapshot();
    EXPECT_EQ(lines.size(), 100);
    EXPECT_EQ(lines.front(), "2");
    EXPECT_EQ(lines.back(), "101");
    buffer.clear();
    EXPECT_TRUE(buffer.snapshot().empty());
}

}  // namespace
}  // namespace tolmo
