// Tidies the log folders. The program's own current and rotated logs are not touched: those are counted,
// not dated (see brask-tolmo-logging).
#pragma once

#include <cstdint>
#include <optional>

namespace tolmo {

// Deletes the copies of logs that were made for reading, and dated logs older than the setting
// `auto_log_clean` allows. What goes wrong is only logged.
void clean_old_logs(std::optional<std::int32_t> auto_log_clean);

}  // namespace tolmo
