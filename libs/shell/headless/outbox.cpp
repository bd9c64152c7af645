/*
 * Queues lines for a thread that writes them in order and reports on each. Callers hold the mutex
 * only to append; the worker takes the whole queue and writes it unlocked. changed_ wakes the
 * worker for new lines, and flush() when a batch is done. On destruction a limited flush comes
 * first, then the worker is released from a stalled reader and joined.
 */
#include "shell/headless/outbox.h"

#include <algorithm>
#include <climits>

#include <poll.h>
#include <unistd.h>

#include "base/threads.h"

namespace tolmo {

namespace {
// How long the final flush waits for a stalled reader.
constexpr auto flush_limit = std::chrono::seconds(5);
}  // namespace

Outbox::Outbox(int descriptor) : descriptor_(descriptor), thread_([this] { work(); }) {}

Outbox::~Outbox() {
    flush();
    given_up_.stop();
    {
        std::lock_guard guard(mutex_);
        closing_ = true;
        changed_.notify_all();
    }
    thread_.join();
}

void Outbox::flush() {
    Wait limit(flush_limit);
    std::unique_lock lock(mutex_);
    wait_until(changed_, lock, limit, [&] { return lines_.empty() && !writing_; });
}

void Outbox::write(std::string line, std::move_only_function<void(bool)> written) {
    // A line feed inside a JSON text is always plain white space.
    std::ranges::replace_if(line, [](char c) { return c == '\n' || c == '\r'; }, ' ');
    line += '\n';
    std::lock_guard guard(mutex_);
    // A dropped line is still queued, with an empty text, so that its callback gets false in its
    // turn; other lines hold at least the line feed.
    lines_.push_back({has_last_line_ ? "" : std::move(line), std::move(written)});
    changed_.notify_all();
}

void Outbox::write_last(std::string line) {
    std::lock_guard guard(mutex_);
    lines_.push_back({std::move(line) + '\n', {}});
    has_last_line_ = true;
    changed_.notify_all();
}

void Outbox::work() {
    set_thread_name("headless-out");
    std::unique_lock lock(mutex_);
    for (;;) {
        changed_.wait(lock, [&] { return !lines_.empty() || closing_; });
        // Closing alone doesn't end the loop: what is queued is gone through first, so its
        // callbacks are still called.
        if (lines_.empty()) return;
        auto lines = std::exchange(lines_, {});
        writing_ = true;
        lock.unlock();
        for (auto& line : lines) {
            bool written = !line.text.empty() && write_all(line.text);
            if (line.written) line.written(written);
        }
        lines.clear();
        lock.lock();
        writing_ = false;
        changed_.notify_all();
    }
}

bool Outbox::write_all(std::string_view text) {
    while (!text.empty()) {
        std::array<pollfd, 2> polled{{{descriptor_, POLLOUT, 0}, {given_up_signal_.get(), POLLIN, 0}}};
        if (poll(polled.data(), polled.size(), -1) < 0) continue;
        // Only the signal to give up woke the poll; a descriptor that is ready is still written
        // to.
        if (polled[0].revents == 0) return false;
        // A pipe that is ready takes at least this much without blocking.
        auto count = ::write(descriptor_, text.data(), std::min<std::size_t>(text.size(), PIPE_BUF));
        if (count < 0 && errno != EINTR && errno != EAGAIN) return false;  // the reader has gone
        // With a PIPE_BUF of 4096, 10000 bytes leave as 4096, 4096 and 1808. After an interruption
        // count is -1, and nothing is removed.
        text.remove_prefix(std::max<ssize_t>(count, 0));
    }
    return true;
}

}  // namespace tolmo
