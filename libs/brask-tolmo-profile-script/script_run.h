// What comes of running a profile script.
#pragma once

#include <string>
#include <vector>

#include "data/record.h"

namespace tolmo {

// One line that a script wrote with `console`, or that was written about it.
struct ScriptLogEntry {
    std::string level;
    std::string data;

    static constexpr Rules rules{.as_list = true};
    static constexpr auto fields =
        std::array{field<&ScriptLogEntry::level>("level"), field<&ScriptLogEntry::data>("data")};
    bool operator==(ScriptLogEntry const&) const = default;
};

struct ScriptRunResult {
    Result<Mapping> result;  // the configuration that the script returned
    std::vector<ScriptLogEntry> logs{};
};

// What a new script file holds. It returns the configuration as it is, so nobody needs to run it.
inline constexpr std::string_view default_script =
    "// Define main function (script entry)\n"
    "\n"
    "function main(config, profileName) {\n"
    "  return config;\n"
    "}\n";

}  // namespace tolmo
