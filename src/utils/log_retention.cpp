#include "utils/log_retention.h"

#include <chrono>
#include <ctime>
#include <filesystem>

#include "base/files.h"
#include "base/number.h"
#include "base/system_error.h"
#include "brask-tolmo-logging/log.h"
#include "utils/dirs.h"

namespace tolmo {

namespace {

using std::filesystem::path;

std::optional<int> days_to_keep(std::int32_t auto_log_clean) {
    switch (auto_log_clean) {
        case 1:
            return 1;
        case 2:
            return 7;
        case 3:
            return 30;
        case 4:
            return 90;
        default:
            return std::nullopt;
    }
}

// The files of a folder; none if there is no such folder.
Result<std::vector<path>> files_in(path const& folder, std::string_view kind) {
    std::vector<path> files;
    std::error_code error;
    auto entry = std::filesystem::directory_iterator(folder, error);
    bool const is_open = !error;
    for (; !error && entry != std::filesystem::directory_iterator(); entry.increment(error))
        files.push_back(entry->path());
    if (error && error != std::errc::no_such_file_or_directory)
        return SystemError{error.value()}.context("failed to read {}{} directory {}",
                                                  is_open ? "next entry in " : "", kind, shown(folder));
    return files;
}

// The midnight that begins the day in a name like "2025-03-01-core.log", "2025-03-01_08-05-09.log" or
// "sidecar_2025-03-01_08-05-09.log".
std::optional<std::time_t> date_in_name(std::string_view name) {
    auto const first_digit = name.find_first_of("0123456789");
    if (!name.ends_with(".log") || first_digit == name.npos ||
        (first_digit > 0 && name[first_digit - 1] != '_'))
        return std::nullopt;
    name.remove_prefix(first_digit);
    std::array<unsigned, 3> parts;
    for (auto& part : parts) {
        auto const end = name.find_first_of("-_");
        auto const number = parse_decimal<unsigned>(name.substr(0, end));
        if (!number || end == name.npos) return std::nullopt;
        part = *number;
        name.remove_prefix(end + 1);
    }
    auto [year, month, day] = parts;
    if (!(std::chrono::year(year) / month / day).ok()) return std::nullopt;
    std::tm midnight{.tm_mday = static_cast<int>(day),
                     .tm_mon = static_cast<int>(month) - 1,
                     .tm_year = static_cast<int>(year) - 1900,
                     .tm_isdst = -1};
    return std::mktime(&midnight);
}

Result<> delete_snapshots(path const& logs) {
    for (auto folder : {logs / "temp", logs / "service" / "temp", logs / "sidecar" / "temp"})
        for (auto const& file : TRY(files_in(folder, "log snapshot"))) {
            if (file.extension() != ".log") continue;
            (void)remove_file_if_exists(file).ok();
            log_debug(LogCategory::Setup, "delete snapshot log file: {}", shown(file));
        }
    return {};
}

Result<> delete_older_than(int days, path const& folder, std::string_view kind) {
    for (auto const& file : TRY(files_in(folder, kind))) {
        auto date = date_in_name(file.filename().native());
        // A date ahead of now stays too: it is the clock that may be behind.
        constexpr std::time_t day = 24 * 60 * 60;
        if (!date || (std::time(nullptr) - *date) / day <= days) continue;
        (void)remove_file_if_exists(file).ok();
        log_debug(LogCategory::Setup, "delete log file: {}", shown(file.filename()));
    }
    return {};
}

Result<> delete_old_logs(std::optional<int> days) {
    auto logs = TRY(app_logs_dir());
    TRY(delete_snapshots(logs));
    if (!days) return {};
    log_debug(LogCategory::Setup, "try to delete log files, day: {}", *days);
    TRY(delete_older_than(*days, logs, "log"));
    TRY(delete_older_than(*days, TRY(sidecar_logs_dir()), "sidecar log"));
    return delete_older_than(*days, TRY(service_logs_dir()), "service log");
}

}  // namespace

void clean_old_logs(std::int32_t auto_log_clean) {
    if (auto cleaned = delete_old_logs(days_to_keep(auto_log_clean)); !cleaned)
        log_warn(LogCategory::Setup, "Failed to clean old logs: {}", cleaned.failure().full());
    log_debug(LogCategory::Setup, "后台日志清理任务完成");
}

}  // namespace tolmo
