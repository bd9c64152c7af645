#include "service/core_log.h"

#include "base/files.h"
#include "base/print_error.h"
#include "platform/core_output.h"
#include "service/layout.h"

namespace tolmo::service {

namespace {
constexpr std::size_t largest_snapshot = 4 << 20;
}

CoreLog::CoreLog(uid_t user, LogRotation rotation)
    : name_(fmt::format("core-{}", user)), rotation_(rotation), file_(log_folder(), name_) {
    if (auto opened = file_.open(rotation_); !opened) print_error("{}\n", opened.failure().full());
}

void CoreLog::write(std::string_view line) {
    auto const text = readable_core_output(line);
    last_lines_.push(text);
    std::lock_guard guard(mutex_);
    (void)file_.write(text + "\n", rotation_);  // a full disk must not stop the core
}

void CoreLog::set_rotation(LogRotation rotation) {
    std::lock_guard guard(mutex_);
    rotation_ = rotation;
}

Result<std::string> CoreLog::snapshot() const {
    std::lock_guard guard(mutex_);
    auto text =
        TRY(read_bytes(log_folder() / (name_ + "_latest.log")).context("failed to read the core's log"));
    if (text.size() <= largest_snapshot) return text;
    auto const end = std::string_view(text).substr(text.size() - largest_snapshot);
    return std::string(end.substr(end.find('\n') + 1));
}

}  // namespace tolmo::service
