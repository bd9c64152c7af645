#include "tracing-marlow/event.h"

#include <array>
#include <mutex>
#include <shared_mutex>
#include <vector>

#include "base/ascii_lower.h"

namespace tolmo {

namespace {

constexpr std::array<std::string_view, 6> names{"OFF", "ERROR", "WARN", "INFO", "DEBUG", "TRACE"};

constexpr std::size_t most_early_events = 100;

// Never destroyed: the last destructors of the process may still log.
struct Receiving {
    std::shared_mutex mutex;
    LogReceiver receiver;
    std::vector<LogEvent> early;
};
Receiving& receiving() {
    static auto* receiving = new Receiving;
    return *receiving;
}

}  // namespace

std::string_view level_name(LogLevel level) { return names.at(static_cast<std::size_t>(level)); }

std::optional<LogLevel> level_named(std::string_view name) {
    for (std::size_t level = 0; level < names.size(); ++level)
        if (ascii_lower(names[level]) == ascii_lower(name)) return static_cast<LogLevel>(level);
    return std::nullopt;
}

void write_log_event(LogEvent const& event) {
    auto& [mutex, receiver, early] = receiving();
    {
        std::shared_lock lock(mutex);
        if (receiver) return receiver(event);
    }
    std::unique_lock lock(mutex);
    if (receiver) return receiver(event);
    if (early.size() < most_early_events) early.push_back(event);
}

void send_log_events_to(LogReceiver new_receiver, LogLevel most_verbose) {
    auto& [mutex, receiver, early] = receiving();
    std::unique_lock lock(mutex);
    receiver.swap(new_receiver);
    most_verbose_log_level = receiver ? most_verbose : LogLevel::Error;
    if (!receiver) return;
    for (auto const& event : early) receiver(event);
    early.clear();
}

}  // namespace tolmo
