/*
 * Keeps a core's output in a buffer of recent lines and in a rotating file named after the user.
 * Writing, changing the rotation and reading the file back take turns on `mutex_`. The buffer is
 * used outside that mutex.
 */
#include "service/core_log.h"

#include "base/print_error.h"
#include "platform/core_output.h"
#include "service/layout.h"
#include "service/user_files.h"

namespace tolmo::service {

namespace {
constexpr std::size_t largest_snapshot = 1 << 20;  // several can be on their way at once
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
    auto const log =
        TRY(open_regular_file(TRY(UserRights::take(root)), log_folder() / (name_ + "_latest.log"))
                .context("failed to read the core's log"));
    // Of a 3 MiB log, the first 2 MiB are skipped; a log of up to 1 MiB is read whole.
    auto const skipped = log.size() - std::min<std::uint64_t>(log.size(), largest_snapshot);
    auto text = TRY(log.read(skipped, largest_snapshot));
    // The cut can fall inside a line, so the text starts after the first newline. Without one,
    // npos + 1 is 0 and nothing is erased.
    if (skipped > 0) text.erase(0, text.find('\n') + 1);
    return text;
}

}  // namespace tolmo::service
