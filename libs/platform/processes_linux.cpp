#include "platform/processes.h"

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <fstream>
#include <ranges>
#include <thread>

#include <sys/stat.h>
#include <sys/wait.h>

#include "base/files.h"
#include "base/folder.h"
#include "base/replace_all.h"

namespace tolmo {

namespace {

using std::filesystem::path;

// Only a process's own user may read its "exe"; for the others, the name it was started by has to do.
std::string executable_name(path const& process, std::string const& started_as) {
    std::error_code unreadable;
    auto name = read_symlink(process / "exe", unreadable).filename().native();
    if (unreadable) return path(started_as).filename();
    constexpr std::string_view replaced = " (deleted)";
    if (name.ends_with(replaced)) name.resize(name.size() - replaced.size());
    return name;
}

std::optional<RunningProcess> read_process(path const& folder) {
    auto const number = folder.filename().native();
    pid_t pid = 0;
    if (std::from_chars(number.data(), number.data() + number.size(), pid).ec != std::errc()) return {};
    auto line = read_bytes(folder / "cmdline").value_or("");
    if (line.empty()) return {};
    if (line.back() == '\0') line.pop_back();
    // Chromium rewrites its arguments, with blanks between them.
    if (!line.contains('\0')) line = replace_all(line, " --", std::string_view("\0--", 3));

    std::vector<std::string> words;
    for (auto word : std::views::split(line, '\0')) words.emplace_back(word.begin(), word.end());
    if (words.empty()) words.emplace_back();
    return RunningProcess{pid, executable_name(folder, words.front()), {words.begin() + 1, words.end()}};
}

}  // namespace

Result<std::vector<RunningProcess>> running_processes() {
    std::vector<RunningProcess> processes;
    for (auto const& entry : TRY(list_folder("/proc")))
        if (auto process = read_process(entry)) processes.push_back(*std::move(process));
    return processes;
}

// The owner of its folder in /proc is root for any process that has gained capabilities.
std::optional<uid_t> user_of_process(pid_t pid) {
    std::ifstream status(fmt::format("/proc/{}/status", pid));
    uid_t user = 0;
    for (std::string word; status >> word;)
        if (word == "Uid:" && status >> user) return user;
    return std::nullopt;
}

std::optional<bool> watches_folder(pid_t pid, path const& folder) {
    path const process = fmt::format("/proc/{}", pid);
    std::error_code unreadable;
    bool const sees_our_files = equivalent(process / "ns/mnt", path("/proc/self/ns/mnt"), unreadable);
    struct stat wanted{};
    if (!sees_our_files || stat(folder.c_str(), &wanted) != 0) return std::nullopt;
    auto const watch = fmt::format(" ino:{:x} ", wanted.st_ino);
    return std::ranges::any_of(list_folder(process / "fdinfo").value_or({}), [&](path const& descriptor) {
        auto const about = read_bytes(descriptor).value_or("");
        return about.contains("inotify wd:") && about.contains(watch);
    });
}

void reap_inherited_children() {
    std::ifstream children("/proc/thread-self/children");
    for (pid_t child; children >> child;)
        std::thread([child] { TEMP_FAILURE_RETRY(waitpid(child, nullptr, 0)); }).detach();
}

}  // namespace tolmo
