#include "platform/processes.h"

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <fstream>
#include <ranges>
#include <thread>

#include <sys/wait.h>

#include "base/files.h"
#include "base/folder.h"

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

// Each network has its own files there. Unlike the link "ns/net", any user may look at them.
bool is_in_another_network(path const& process) {
    std::error_code unreadable;
    return !equivalent(process / "net/dev", "/proc/self/net/dev", unreadable) && !unreadable;
}

std::optional<RunningProcess> read_process(path const& folder) {
    auto const number = folder.filename().native();
    pid_t pid = 0;
    if (std::from_chars(number.data(), number.data() + number.size(), pid).ec != std::errc()) return {};
    if (is_in_another_network(folder)) return {};
    auto line = read_bytes(folder / "cmdline").value_or("");
    if (line.empty()) return {};
    if (line.back() == '\0') line.pop_back();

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

void reap_inherited_children() {
    std::ifstream children("/proc/thread-self/children");
    for (pid_t child; children >> child;)
        std::thread([child] { TEMP_FAILURE_RETRY(waitpid(child, nullptr, 0)); }).detach();
}

}  // namespace tolmo
