#include "tracing-marlow/console.h"

#include <chrono>
#include <climits>
#include <mutex>

#include <fmt/chrono.h>
#include <poll.h>
#include <unistd.h>

#include "base/threads.h"
#include "base/unix_time.h"

namespace tolmo {

namespace {

// A descriptor that is ready for writing takes PIPE_BUF bytes without blocking.
bool is_ready(int descriptor) {
    pollfd ready{descriptor, POLLOUT, 0};
    return poll(&ready, 1, 0) > 0 && (ready.revents & POLLOUT);
}

}  // namespace

std::string format_console_line(LogEvent const& event) {
    auto now = std::chrono::system_clock::now().time_since_epoch() / std::chrono::milliseconds(1);
    return fmt::format("{:%H:%M:%S}.{:03} {:<5} {}:{} T{{{}}} {}\n", local_time(now / 1000), now % 1000,
                       level_name(event.level), event.where.file_name(), event.where.line(), thread_name(),
                       event.text);
}

void write_console_line(int descriptor, LogEvent const& event) {
    static std::mutex mutex;  // so that threads don't mix their lines
    std::lock_guard guard(mutex);
    if (!is_ready(descriptor)) return;
    auto const line = format_console_line(event);
    for (std::string_view rest = line; !rest.empty() && is_ready(descriptor);) {
        auto written = ::write(descriptor, rest.data(), std::min<std::size_t>(rest.size(), PIPE_BUF));
        if (written < 0) return;
        rest.remove_prefix(written);
    }
}

}  // namespace tolmo
