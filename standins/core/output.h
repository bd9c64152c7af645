// The core's log: lines on its standard output, and the same in the feed.
#pragma once

#include <atomic>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

#include "base/wait.h"

namespace tolmo::standin {

enum class Level { debug, info, warning, error, silent };
Level level_named(std::string_view name);
std::string_view name_of(Level level);

// A line as it stands on standard output.
std::string log_line(std::string_view level, std::string_view message);

class Output {
public:
    explicit Output(Wait const& stopping) : stopping_(stopping) {}

    void set_level(Level level) { level_ = level; }
    // The feed gets all lines, standard output those that the configuration asks for.
    void log(Level level, std::string_view message);
    // A line as it stands. Waits while the pipe is full; false once the core stops.
    bool print(std::string_view line);

    struct Line {
        Level level;
        std::string message;
    };
    // Counts the lines so far.
    std::uint64_t position() const;
    // The next line at or above a level since `position`, if there is one.
    std::optional<Line> take(std::uint64_t& position, Level level) const;
    // Ends with the next line.
    std::shared_ptr<Wait> next_line() const;

private:
    Wait const& stopping_;
    std::atomic<Level> level_ = Level::info;
    std::mutex printing_;

    mutable std::mutex mutex_;
    std::deque<Line> recent_;
    std::uint64_t first_ = 0;  // the position of the oldest recent line
    std::shared_ptr<Wait> next_line_ = std::make_shared<Wait>();
};

}  // namespace tolmo::standin
