#include "tracing-marlow/console.h"

#include <array>
#include <chrono>
#include <ctime>

#include <poll.h>
#include <unistd.h>

#include "base/threads.h"

namespace tolmo {

std::string format_console_line(LogEvent const& event) {
    auto now = std::chrono::system_clock::now().time_since_epoch() / std::chrono::milliseconds(1);
    std::time_t seconds = now / 1000;
    std::tm local{};
    localtime_r(&seconds, &local);
    return fmt::format("{:02}:{:02}:{:02}.{:03} {:<5} {}:{} T{{{}}} {}\n", local.tm_hour, local.tm_min,
                       local.tm_sec, now % 1000, level_name(event.level), event.where.file_name(),
                       event.where.line(), thread_name(), event.text);
}

void write_console_line(int descriptor, LogEvent const& event) {
    pollfd ready{descriptor, POLLOUT, 0};
    if (poll(&ready, 1, 0) <= 0 || !(ready.revents & POLLOUT)) return;
    auto line = format_console_line(event);
    // One call for the whole line, so that threads don't mix theirs. Nothing can be done if it fails.
    [[maybe_unused]] auto written = ::write(descriptor, line.data(), line.size());
}

}  // namespace tolmo
