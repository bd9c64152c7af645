// Log lines for the terminal.
#pragma once

#include "tracing-marlow/event.h"

namespace tolmo {

// 08:05:09.042 WARN  src/core/tray/tray.cpp:120 T{main} [Core] text
std::string format_console_line(LogEvent const& event);

// Leaves the line out, or what is left of a long one, rather than wait for a slow reader.
void write_console_line(int descriptor, LogEvent const& event);

}  // namespace tolmo
