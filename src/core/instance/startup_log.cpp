/*
 * Turns a failed start into a line on standard error, a line in the log file and the text for the
 * user. Standard error comes first, so the failure is told even if the file can't be written. A
 * failure to write the log doesn't replace the first one, but is added to the returned text.
 */
#include "core/instance/startup_log.h"

#include <fcntl.h>
#include <fmt/chrono.h>

#include "base/descriptor.h"
#include "base/files.h"
#include "base/print_error.h"
#include "base/system_error.h"
#include "base/unix_time.h"
#include "platform/folders.h"
#include "utils/dirs.h"

namespace tolmo {

namespace {

using std::filesystem::path;

std::string log_line(std::string_view message) {
    using namespace std::chrono;
    auto now = system_clock::now();
    // Only the part below a second: 1700000000042 ms leaves 42, printed as "042". Both parts come
    // from the same `now`, so they fit together.
    auto thousandths = duration_cast<milliseconds>(now.time_since_epoch()).count() % 1000;
    return fmt::format("[{:%Y-%m-%d %H:%M:%S}.{:03}] ERROR [Startup] {}\n",
                       local_time(system_clock::to_time_t(now)), thousandths, message);
}

Result<> append_line(path const& file, std::string const& line) {
    TRY(make_private_folder(file.parent_path()).context("failed to create startup log directory"));
    // O_APPEND puts each line at the file's end, even if two starts write at once. The mode counts
    // only when the file is created.
    Descriptor log(open(file.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC, 0600));
    if (!log) return SystemError().context("failed to open startup log");
    auto written = write(log.get(), line.data(), line.size());
    if (written == std::ssize(line)) return {};
    // A write that ends short sets no errno, so it is reported as a full disk.
    return SystemError{written < 0 ? errno : ENOSPC}.context("failed to write startup log");
}

Result<path> append_to_startup_log(std::string_view message) {
    auto file = TRY(app_logs_dir()) / "startup.log";
    TRY(append_line(file, log_line(message)).context("startup log {}", shown(file)));
    return file;
}

}  // namespace

std::string write_startup_log(Failure const& failure) {
    auto const message = failure.full();
    print_error("[brask-tolmo] startup failed: {}\n", message);
    auto const text = fmt::format("Nimbro could not start.\n\n{}\n\n", message);
    auto const file = append_to_startup_log(message);
    if (file) return text + "Diagnostic log:\n" + shown(*file);
    print_error("[brask-tolmo] failed to write startup log: {}\n", file.failure().full());
    return text + "The diagnostic log could not be written:\n" + file.failure().full();
}

}  // namespace tolmo
