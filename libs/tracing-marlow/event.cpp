#include "tracing-marlow/event.h"

#include <array>
#include <cstdio>

namespace tolmo {

void write_log_event(LogEvent event) {
    constexpr std::array names{"OFF", "ERROR", "WARN", "INFO", "DEBUG", "TRACE"};
    fmt::print(stderr, "{} {}\n", names[static_cast<std::size_t>(event.level)], event.text);
}

}  // namespace tolmo
