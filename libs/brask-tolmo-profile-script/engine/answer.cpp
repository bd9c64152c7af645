/*
 * Collects log entries and writes the process's one answer to stdout as three groups of texts: the
 * outcome, the values and the log. One mutex guards the log, and answer() takes it for good, so no
 * entry can change the log while it is written. The watchdog reports a broken limit through the
 * same answer().
 */
#include "brask-tolmo-profile-script/engine/answer.h"

#include <chrono>
#include <cstdio>
#include <mutex>
#include <thread>

#include <fcntl.h>
#include <pthread.h>
#include <unistd.h>

namespace tolmo::engine {

namespace {

using namespace std::chrono_literals;

constexpr time_t most_seconds = 4;
constexpr std::size_t most_memory = std::size_t{1} << 30;
constexpr std::size_t most_log_entries = 1000;
constexpr std::size_t most_log_bytes = 1 << 20;

std::mutex mutex;
std::vector<std::string> logs;  // level, data, level, data, …
std::size_t log_bytes = 0;

void write(std::string_view text) { fwrite(text.data(), 1, text.size(), stdout); }

// Sizes stand before the contents, so a text may hold any byte: {"ab"} is written as 1, 2, ab.
void write_group(std::vector<std::string> const& texts) {
    write(as_bytes(texts.size()));
    for (auto const& text : texts) {
        write(as_bytes(text.size()));
        write(text);
    }
}

}  // namespace

void answer(Outcome outcome, std::vector<std::string> const& value) {
    mutex.lock();  // never unlocked: a second caller blocks until the process ends
    write_group({std::string(1, static_cast<char>(outcome))});
    write_group(value);
    write_group(logs);
    // _exit() runs no destructors or exit handlers, which could clash with threads still at work.
    // It doesn't flush stdout either, so that happens here.
    _exit(fflush(stdout) == 0 ? 0 : 1);
}

char const* add_log_entry(std::string level, std::string data) {
    std::lock_guard guard(mutex);
    // Each entry takes two places in `logs`, so 1000 entries are 2000 strings.
    if (logs.size() == 2 * most_log_entries) return "Maximum number of log outputs exceeded";
    auto size = level.size() + data.size();
    if (log_bytes + size > most_log_bytes) return "Maximum output size exceeded";
    log_bytes += size;
    logs.push_back(std::move(level));
    logs.push_back(std::move(data));
    return nullptr;
}

void watch_limits() {
    // Opened once, so that it can still be read after confine(). Each pread() from offset 0 gives
    // fresh figures.
    auto statm = open("/proc/self/statm", O_RDONLY | O_CLOEXEC);
    auto memory = [statm] {
        char text[128] = {};
        std::size_t pages = 0;
        // The second number is the resident size in pages: 5000 pages of 4096 bytes are 20480000
        // bytes.
        if (pread(statm, text, sizeof text - 1, 0) > 0) sscanf(text, "%*u %zu", &pages);
        return pages * static_cast<std::size_t>(sysconf(_SC_PAGESIZE));
    };
    clockid_t script_time{};
    // Has to be taken out here: inside the lambda pthread_self() would be the watchdog.
    pthread_getcpuclockid(pthread_self(), &script_time);
    std::thread([=] {
        for (;; std::this_thread::sleep_for(10ms)) {
            timespec used{};
            clock_gettime(script_time, &used);
            if (used.tv_sec >= most_seconds) answer(Outcome::late);
            if (memory() > most_memory) answer(Outcome::failed, {"the script takes too much memory"});
        }
    }).detach();
}

}  // namespace tolmo::engine
