// The messages of the core's feeds, as the page receives them.
#pragma once

#include <string>
#include <string_view>

#include "data/record.h"

namespace tolmo::corelink {

// The core's own messages reach the page unchanged; these records describe them for the page's types.
struct Traffic {
    std::uint64_t up = 0, down = 0;                     // bytes in the last second
    std::optional<std::uint64_t> up_total, down_total;  // older cores have none

    static constexpr tolmo::Rules rules{.keys_written = Spelling::camelCase};
    static constexpr auto fields =
        std::array{field<&Traffic::up>(), field<&Traffic::down>(), field<&Traffic::up_total>().omitted(),
                   field<&Traffic::down_total>().omitted()};
};
struct Memory {
    std::uint64_t inuse = 0, oslimit = 0;
    static constexpr auto fields = std::array{field<&Memory::inuse>(), field<&Memory::oslimit>()};
};
struct LogLine {
    Text type;  // its level
    Text payload;
    static constexpr auto fields = std::array{field<&LogLine::type>(), field<&LogLine::payload>()};
};

struct ConnectionsCount {
    std::uint64_t count = 0;
    static constexpr auto fields = std::array{field<&ConnectionsCount::count>()};
};

// The message itself if it is JSON, else a JSON string with its text.
std::string json_body_or_string(std::string message);

// A ConnectionsCount for a list of connections; anything else as above.
Result<std::string> connections_count_body(std::string_view message);

// A LogLine as readable as those that the program keeps.
Result<std::string> log_line_body(std::string_view message);
// A LogLine that says that others are missing.
std::string dropped_log_lines();

}  // namespace tolmo::corelink
