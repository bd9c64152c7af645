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
    std::string url;
    std::string user_agent;
    std::uint64_t largest;
    std::filesystem::path file;
};

// Those that the same profile had from another address. For others, no nodes of their provider run yet.
std::vector<MovedList> find_moved_lists(Mapping const& running, Mapping const& next) {
    auto const home = core_home_dir();
    std::vector<MovedList> found;
    for (std::string_view const section : {"proxy-providers", "rule-providers"})
        for (auto const& [name, value] : mapping_in(next[section])) {
            auto const& provider = mapping_in(value);
            auto const& earlier = mapping_in(mapping_in(running[section])[text_in(name)]);
            std::filesystem::path const path(text_in(provider["path"])), before(text_in(earlier["path"]));
            if (!home || provider["type"].untagged() != "http" || path == before ||
                path.parent_path() != before.parent_path())
                continue;
            auto const present = downloaded_list(path.native());
            if (std::error_code unknown; present && exists(*present, unknown)) continue;
            auto const& header = mapping_in(provider["header"]);
            auto const& agents = list_in(header["User-Agent"]);
            if (header.size() > (agents.empty() ? 0 : 1)) continue;  // may be a login, which the core sends
            found.push_back({std::string(text_in(provider["url"])),
                             agents.empty() ? std::string(core_user_agent) : std::string(text_in(agents[0])),
                             provider["size-limit"].untagged().integer<std::uint64_t>().value_or(0),
                             *home / path});
        }
    return found;
}

void download_list(Downloader const& downloader, MovedList const& list, Wait const& wait) {
    for (auto const way : {RequestProxyKind::Localhost, RequestProxyKind::None}) {
        auto const data = downloader.http_get_bytes(list.url,
                                                    {.proxy_kind = way,
                                                     .user_agent = list.user_agent,
                                                     .timeout_seconds = limit_of_one_way.count(),
                                                     .max_bytes = list.largest},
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

void MovedLists::download(Mapping const& running, Mapping const& next, Wait const& wait) const {
    Wait const soon(wait, limit);
    auto const lists = find_moved_lists(running, next);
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
