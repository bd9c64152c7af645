#include "core/manager/moved_lists.h"

#include <algorithm>
#include <atomic>

#include "base/files.h"
#include "base/threads.h"
#include "brask-tolmo-logging/log.h"
#include "core/validate/core_files.h"
#include "data/content.h"
#include "utils/dirs.h"

namespace tolmo {

using namespace std::chrono_literals;

namespace {

constexpr auto limit = 10s, limit_of_one_way = 5s;
constexpr std::size_t most_at_once = 16;  // each can take 32 MB

struct MovedList {
    Mapping provider;
    bool has_nodes;
    std::filesystem::path earlier, file;
};

// Those that the same profile had from another address. For others, no nodes of their provider run yet.
std::vector<MovedList> find_moved_lists(Mapping const& running, Mapping const& next) {
    auto const home = core_home_dir();
    auto const changed = [](std::filesystem::path const& file) {
        return stamp_of(file).value_or({}).changed;
    };
    std::vector<MovedList> found;
    for (std::string_view const section : {"proxy-providers", "rule-providers"})
        for (auto const& [name, value] : mapping_in(next[section])) {
            auto const& provider = mapping_in(value);
            auto const* known = mapping_in(running[section]).find(name);
            std::filesystem::path const path(text_in(provider["path"])),
                before(known ? text_in(mapping_in(*known)["path"]) : "");
            if (provider["type"].untagged() != "http" || path == before ||
                path.parent_path() != before.parent_path())
                continue;
            auto const present = downloaded_list(path.native()), earlier = downloaded_list(before.native());
            if (!home || !present || !earlier) continue;
            // A list can return to an address that it has had before.
            if (!is_missing(*present) && changed(*present) >= changed(*earlier)) continue;
            found.push_back({provider, section == "proxy-providers", *earlier, *home / path});
        }
    return found;
}

// The copy is so old that the core asks for the new list as soon as it has loaded this one, and again until it comes. Without
// an interval it never asks.
bool let_earlier_stand_in(MovedList const& list) {
    std::chrono::seconds const interval(
        list.provider["interval"].untagged().integer<std::uint32_t>().value_or(0));
    std::error_code failed;
    if (interval <= 0s || is_missing(list.earlier)) return false;
    create_directories(list.file.parent_path(), failed);
    if (auto const copied = copy_file_atomically(list.earlier, list.file, IfTaken::replace); !copied) {
        log_failure(LogCategory::Core, copied.failure());
        return false;
    }
    last_write_time(list.file, std::filesystem::file_time_type::clock::now() - interval - 1s, failed);
    return true;
}

// Its settings say how to ask for it, and may hold a login.
bool is_left_to_core(Mapping const& provider) {
    auto const& header = mapping_in(provider["header"]);
    return !provider["proxy"].is_null() || header.size() > (header["User-Agent"].is_null() ? 0 : 1);
}

void download_list(Downloader const& downloader, MovedList const& list, Wait const& wait) {
    auto const& agents = list_in(mapping_in(list.provider["header"])["User-Agent"]);
    for (auto const way : {RequestProxyKind::Localhost, RequestProxyKind::None}) {
        auto const data = downloader.http_get_bytes(
            std::string(text_in(list.provider["url"])),
            {.proxy_kind = way,
             .user_agent = agents.empty() ? std::string(core_user_agent) : std::string(text_in(agents[0])),
             .timeout_seconds = limit_of_one_way.count(),
             .max_bytes = list.provider["size-limit"].untagged().integer<std::uint64_t>().value_or(0)},
            wait);
        bool const is_packed = data && data->starts_with("\x1f\x8b");  // the core would unpack it
        if (!data || is_packed || !may_be_list(*data)) continue;
        std::error_code failed;
        create_directories(list.file.parent_path(), failed);
        if (auto const saved = save_file_atomically(list.file, *data); !saved)
            log_failure(LogCategory::Core, saved.failure());
        return;
    }
}

}  // namespace

void MovedLists::prepare(Mapping const& running, Mapping const& next, Wait const& wait) const {
    Wait const soon(wait, limit);
    std::vector<MovedList> lists;
    for (auto& list : find_moved_lists(running, next)) {
        bool const stands_in = let_earlier_stand_in(list);
        // Rules can wait. But nodes may be dead, as those of a plan that was renewed, and the core would ask through them.
        if ((list.has_nodes || !stands_in) && !is_left_to_core(list.provider))
            lists.push_back(std::move(list));
    }
    std::atomic<std::size_t> taken = 0;
    auto const work = [&] {
        return run_contained([&] {
            for (std::size_t i; (i = taken++) < lists.size() && !soon.ended();)
                download_list(downloader, lists[i], soon);
        });
    };
    std::vector<Pending<bool>> workers;
    while (workers.size() < std::min(lists.size(), most_at_once))
        workers.push_back(in_background(pool, work));
    for (auto& worker : workers) worker.get(Wait());
}

}  // namespace tolmo
