// The result and the log of a profile script's run.
#pragma once

#include <map>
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

// The logs of the merge documents and scripts of one build, by item uid.
using ItemLogs = std::map<std::string, std::vector<ScriptLogEntry>>;

struct ScriptRunResult {
    Result<Mapping> result;  // the configuration that the script returned
    std::vector<ScriptLogEntry> logs{};
};

// The content of a new script file. It changes nothing, so a build skips it.
inline constexpr std::string_view default_script =
    "// Define main function (script entry)\n"
    "\n"
    "function main(config, profileName) {\n"
    "  return config;\n"
    "}\n";

}  // namespace tolmo
