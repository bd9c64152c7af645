// Tidies the log folders. The current logs stay.
#pragma once

#include <cstdint>
#include <optional>

namespace tolmo {

// Deletes the copies of logs that were made for reading, and the logs of days longer ago than the setting
// `auto_log_clean` allows. What goes wrong is only logged.
void clean_old_logs(std::int32_t auto_log_clean);

}  // namespace tolmo
