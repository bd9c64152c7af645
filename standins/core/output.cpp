/*
 * Keeps the latest log lines in memory for readers and prints those at or above the set level. One
 * mutex guards the queue and the Wait that ends with the next line; printing has its own, so that
 * a full pipe doesn't keep readers from the queue. A reader should call next_line() before it
 * empties the queue with take(): a line logged between the two would otherwise go unnoticed until
 * the one after it.
 */
#include "standins/core/output.h"

#include <algorithm>
#include <array>

#include <poll.h>
#include <unistd.h>

#include "data/json.h"
#include "standins/core/timestamp.h"

namespace tolmo::standin {

namespace {
// In the order of Level, since both conversions below use the index as the value.
constexpr std::array<std::string_view, 5> names{"debug", "info", "warning", "error", "silent"};
constexpr std::size_t kept = 1000;
}  // namespace

Level level_named(std::string_view name) {
    auto found = std::ranges::find(names, name);
    return found == names.end() ? Level::info : static_cast<Level>(found - names.begin());
}

std::string_view name_of(Level level) { return names[static_cast<std::size_t>(level)]; }

std::string log_line(std::string_view level, std::string_view message) {
    return fmt::format("time=\"{}\" level={} msg={}", timestamp(), level, write_json(message));
}

void Output::log(Level level, std::string_view message) {
    std::shared_ptr<Wait> written;
    {
        std::lock_guard guard(mutex_);
        recent_.push_back({level, std::string(message)});
        if (recent_.size() > kept) {
            recent_.pop_front();
            // Keeps positions valid when the oldest line goes: after 1003 lines first_ is 3, and
            // position 5 is at index 2.
            ++first_;
        }
        written = std::exchange(next_line_, std::make_shared<Wait>());
    }
    // Outside of the lock and after the line is stored, so that a woken reader finds it at once.
    written->stop();
    if (level >= level_) print(log_line(name_of(level), message));
}

bool Output::print(std::string_view line) {
    auto text = std::string(line) + "\n";
    std::string_view left = text;
    std::lock_guard guard(printing_);
    while (!left.empty()) {
        // A pipe that takes anything takes this much at once, so the write doesn't block.
        if (!wait_ready(STDOUT_FILENO, POLLOUT, stopping_)) return false;
        auto size = write(STDOUT_FILENO, left.data(), std::min<std::size_t>(left.size(), PIPE_BUF));
        if (size <= 0) return false;
        left.remove_prefix(size);
    }
    return true;
}

std::uint64_t Output::position() const {
    std::lock_guard guard(mutex_);
    return first_ + recent_.size();
}

std::optional<Output::Line> Output::take(std::uint64_t& position, Level level) const {
    std::lock_guard guard(mutex_);
    // A reader that fell behind goes on with the oldest line still kept; without this the unsigned
    // index below would wrap around.
    position = std::max(position, first_);
    while (position < first_ + recent_.size())
        if (auto const& line = recent_[position++ - first_]; line.level >= level) return line;
    return std::nullopt;
}

std::shared_ptr<Wait> Output::next_line() const {
    std::lock_guard guard(mutex_);
    return next_line_;
}

}  // namespace tolmo::standin
