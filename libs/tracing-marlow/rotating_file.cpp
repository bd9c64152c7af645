#include "tracing-marlow/rotating_file.h"

#include <algorithm>
#include <ranges>
#include <vector>

#include <fcntl.h>
#include <fmt/chrono.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/folder.h"
#include "base/system_error.h"
#include "base/unix_time.h"

namespace tolmo {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view stamp_form = "0000-00-00_00-00-00";

std::string stamp(std::time_t moment) { return fmt::format("{:%Y-%m-%d_%H-%M-%S}", local_time(moment)); }

bool is_stamp(std::string_view text) {
    return std::ranges::equal(text, stamp_form, [](char given, char form) {
        return form == '0' ? given >= '0' && given <= '9' : given == form;
    });
}

// By a user who has tidied up.
bool is_deleted(Descriptor const& file) {
    struct stat status{};
    return fstat(file.get(), &status) == 0 && status.st_nlink == 0;
}

}  // namespace

fs::path RotatingFile::path(std::string_view infix) const {
    return folder_ / fmt::format("{}{}{}.log", name_, name_.empty() ? "" : "_", infix);
}

Result<> RotatingFile::open(LogRotation const& rotation) {
    file_.close();
    std::error_code failed;
    fs::create_directories(folder_, failed);
    set_current_aside();
    remove_oldest(rotation.max_files);
    auto current = path("latest");
    constexpr int flags = O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC | O_NOFOLLOW;
    // Else it would wait for a reader if it's a named pipe.
    file_ = Descriptor(::open(current.c_str(), flags | O_NONBLOCK, 0600));
    if (!file_) return SystemError().context("failed to open the log file \"{}\"", current.string());
    fcntl(file_.get(), F_SETFL, O_APPEND);
    size_ = 0;
    return {};
}

void RotatingFile::set_current_aside() {
    auto current = path("latest");
    struct stat status{};
    if (stat(current.c_str(), &status) != 0 || status.st_size == 0) return;
    // Files that fill up within one second still get names of their own, in their order.
    last_stamp_ = std::max(status.st_mtim.tv_sec, last_stamp_ + 1);
    std::error_code failed;
    while (fs::exists(path(stamp(last_stamp_)), failed)) ++last_stamp_;
    fs::rename(current, path(stamp(last_stamp_)), failed);
}

void RotatingFile::remove_oldest(std::size_t max_files) const {
    auto prefix = name_.empty() ? "" : name_ + "_";
    std::error_code failed;
    // By time and not by name, since local time repeats an hour each autumn. A time ahead of now comes from a clock
    // that was wrong: such a file must not outlast all later ones.
    auto const now = fs::file_time_type::clock::now();
    std::vector<std::pair<fs::file_time_type, fs::path>> aside;
    for (auto const& file : list_folder(folder_).value_or({})) {
        auto name = file.stem().string();
        if (file.extension() == ".log" && name.starts_with(prefix) &&
            is_stamp(std::string_view(name).substr(prefix.size())))
            aside.emplace_back(last_write_time(file, failed), file);
        if (!aside.empty() && aside.back().first > now) aside.back().first = fs::file_time_type::min();
    }
    std::ranges::sort(aside, std::greater{});
    for (auto& [time, old] : aside | std::views::drop(std::min(max_files, aside.size())))
        fs::remove(old, failed);
}

Result<> RotatingFile::write(std::string_view lines, LogRotation const& rotation) {
    auto kib = rotation.max_size_kib ? rotation.max_size_kib : LogRotation{}.max_size_kib;
    auto limit = std::min(kib, UINT64_MAX / 1024) * 1024;
    while (!lines.empty()) {
        if (!file_ || size_ >= limit || is_deleted(file_)) TRY(open(rotation));
        // Up to the end of the line with which the file is full.
        auto room = limit - size_;
        auto end = room > lines.size() ? lines.npos : lines.find('\n', room - 1);
        auto part = lines.substr(0, end == lines.npos ? end : end + 1);
        for (auto rest = part; !rest.empty();) {
            auto written = ::write(file_.get(), rest.data(), rest.size());
            if (written < 0 && errno == EINTR) continue;
            if (written < 0)
                return SystemError().context("failed to write the log file \"{}\"", path("latest").string());
            rest.remove_prefix(written);
        }
        size_ += part.size();
        lines.remove_prefix(part.size());
    }
    return {};
}

}  // namespace tolmo
