/*
 * Callers append lines to one string under a mutex, and a single thread swaps it out and writes it
 * with the mutex released. One condition variable wakes that thread, the other wakes flush(),
 * which compares two running byte counts to see whether what was added before it has been dealt
 * with. The file is opened before the thread starts, and from then on only the thread uses it.
 */
#include "tracing-marlow/log_file.h"

#include <fmt/chrono.h>

#include "base/print_error.h"
#include "base/threads.h"
#include "base/unix_time.h"

namespace tolmo {

namespace {

constexpr std::size_t full_buffer = 64 * 1024;
constexpr std::size_t most_waiting = 1024 * 1024;
constexpr auto longest_delay = std::chrono::milliseconds(500);
constexpr auto longest_flush = std::chrono::seconds(2);

}  // namespace

Result<std::unique_ptr<LogFile>> LogFile::open(std::filesystem::path folder, std::string name,
                                               LogRotation rotation, std::string thread_name) {
    std::unique_ptr<LogFile> log(new LogFile(std::move(folder), std::move(name), rotation));
    TRY(log->file_.open(rotation));
    log->thread_ = std::thread([log = log.get(), thread_name = std::move(thread_name)] {
        set_thread_name(thread_name);
        log->run();
    });
    return log;
}

LogFile::~LogFile() {
    {
        std::lock_guard guard(mutex_);
        ending_ = true;
        wanted_.notify_one();
    }
    // There is no thread to join if open() failed before starting it.
    if (thread_.joinable()) thread_.join();
}

void LogFile::add(std::string_view text) {
    std::lock_guard guard(mutex_);
    if (waiting_.size() >= most_waiting) return;
    auto before = waiting_.size();
    put_time();
    waiting_.append(text) += '\n';
    added_bytes_ += waiting_.size() - before;
    // Wakes the thread for the first line and on crossing 64 KiB. Lines in between need no signal,
    // since the thread is already in its timed wait.
    if (before == 0 || (before < full_buffer && waiting_.size() >= full_buffer)) wanted_.notify_one();
}

void LogFile::put_time() {
    auto now = std::chrono::system_clock::now().time_since_epoch() / std::chrono::milliseconds(1);
    if (now != time_made_for_) {
        time_ = fmt::format("[{:%Y-%m-%d %H:%M:%S}.{:03}] ", local_time(now / 1000), now % 1000);
        time_made_for_ = now;
    }
    waiting_ += time_;
}

bool LogFile::flush() {
    std::unique_lock lock(mutex_);
    hurry_ = !waiting_.empty();
    wanted_.notify_one();
    return written_.wait_for(lock, longest_flush, [&, all = added_bytes_] { return written_bytes_ >= all; });
}

void LogFile::rotate_by(LogRotation rotation) {
    std::lock_guard guard(mutex_);
    rotation_ = rotation;
}

void LogFile::run() {
    std::unique_lock lock(mutex_);
    auto must_write = [&] { return hurry_ || ending_ || waiting_.size() >= full_buffer; };
    std::string lines;
    bool failing = false;
    for (;;) {
        wanted_.wait(lock, [&] { return !waiting_.empty() || ending_; });
        // Empty here means that the end has come. Lines still waiting at the end are written
        // first, and the next round returns.
        if (waiting_.empty()) return;
        wanted_.wait_for(lock, longest_delay, must_write);

        lines.clear();
        lines.swap(waiting_);
        hurry_ = false;
        auto rotation = rotation_;
        lock.unlock();
        auto result = file_.write(lines, rotation);
        if (!result && !failing) print_error("{}\n", result.failure().full());
        failing = !result;
        lock.lock();
        // Counts a failed write too, or each later flush() would wait out its two seconds.
        written_bytes_ += lines.size();
        written_.notify_all();
    }
}

}  // namespace tolmo
