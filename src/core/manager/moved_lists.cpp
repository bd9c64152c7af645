#include "core/manager/moved_lists.h"

#include <algorithm>
#include <atomic>

#include "base/files.h"
#include "base/threads.h"
#include "brask-tolmo-config-render/core_name.h"
#include "brask-tolmo-logging/log.h"
#include "core/validate/core_files.h"
#include "data/content.h"
#include "data/json.h"
#include "utils/dirs.h"

namespace tolmo {

using namespace std::chrono_literals;

namespace {

using std::filesystem::path;

struct MovedList {
    path earlier, file;
    std::chrono::seconds interval{};  // 0: it has its earlier address, and just another name
    std::optional<Text> nodes_of;     // a provider of the running core
};

std::int64_t changed(path const& file) { return stamp_of(file).value_or({}).changed; }

std::vector<MovedList> find_moved_lists(Mapping const& running, Mapping const& next,
                                        std::string_view section) {
    auto const &before = mapping_in(running[section]), &after = mapping_in(next[section]);
    NameMap<path> places;  // by address
    NameMap<bool> still_used;
    for (auto const& [_, provider] : before)
        places[Text(text_in(mapping_in(provider)["url"]))] = text_in(mapping_in(provider)["path"]);
    for (auto const& [_, provider] : after) still_used[Text(text_in(mapping_in(provider)["url"]))] = true;

    std::vector<MovedList> found;
    for (auto const& [name, value] : after) {
        auto const& provider = mapping_in(value);
        path const place(text_in(provider["path"]));
        path place_before;
        MovedList list;
        if (auto const* same = places.find(text_in(provider["url"]))) {
            place_before = *same;
        } else {
            auto const* known = before.find(name);
            auto const& earlier = known ? mapping_in(*known) : Mapping();
            if (still_used.contains(text_in(earlier["url"]))) continue;
            place_before = text_in(earlier["path"]);
            list.interval =
                std::chrono::seconds(provider["interval"].untagged().integer<std::uint32_t>().value_or(0));
            if (list.interval <= 0s) continue;  // the core would never ask for the new one
            if (section == "proxy-providers") list.nodes_of = core_key_name(name.untagged());
        }
        bool const is_of_this_profile = place_before.parent_path() == place.parent_path();
        if (provider["type"].untagged() != "http" || place_before == place || !is_of_this_profile) continue;
        auto const earlier = downloaded_list(place_before.native()),
                   present = downloaded_list(place.native());
        auto const home = core_home_dir();
        // A list can return to an address that it has had before.
        if (!home || !earlier || !present || changed(*present) >= changed(*earlier)) continue;
        list.earlier = *earlier;
        list.file = *home / place;
        found.push_back(std::move(list));
    }
    return found;
}

Result<> copy_list(MovedList const& list) {
    std::error_code failed;
    create_directories(list.file.parent_path(), failed);
    TRY(copy_file_atomically(list.earlier, list.file, IfTaken::replace));
    // So old that the core asks for the new list as soon as it has loaded this one, and again until it comes.
    last_write_time(list.file,
                    list.interval > 0s ? std::filesystem::file_time_type::clock::now() - list.interval - 1s
                                       : last_write_time(list.earlier, failed),
                    failed);
    return {};
}

}  // namespace

std::vector<Text> MovedLists::let_earlier_stand_in(Mapping const& running, Mapping const& next,
                                                   Wait const& wait) const {
    Wait const soon(wait, 10s);
    std::vector<Text> with_dead_nodes;
    for (std::string_view const section : {"proxy-providers", "rule-providers"})
        for (auto const& list : find_moved_lists(running, next, section)) {
            if (auto const copied = copy_list(list); !copied) {
                log_failure(LogCategory::Core, copied.failure());
                continue;
            }
            if (list.nodes_of && !has_live_node(*list.nodes_of, soon))
                with_dead_nodes.push_back(*list.nodes_of);
        }
    return with_dead_nodes;
}

bool MovedLists::has_live_node(std::string_view provider, Wait const& wait) const {
    constexpr std::size_t most_tested = 16;
    constexpr std::uint32_t time_limit = 3000;  // in milliseconds
    auto const list = core.get_proxy_provider_by_name(provider, wait);
    if (!list) return false;
    std::atomic<bool> found = false;
    Wait const testing(wait);
    auto const test = [&](Text const& node) {
        // Over TLS: where a Trojan server doesn't know the password, a web server answers in its place.
        auto const answer = core.ask(corelink::endpoint("healthcheck_node_in_provider"),
                                     {{"providerName", provider},
                                      {"proxyName", node},
                                      {"testUrl", "https://www.gstatic.com/generate_204"},
                                      {"timeout", time_limit}},
                                     testing);
        auto const delay = answer ? read_json<corelink::ProxyDelay>(*answer) : answer.failure();
        if (!delay || delay->delay == 0) return;
        found = true;
        testing.stop();
    };
    std::vector<Pending<bool>> tests;
    auto const count = std::min(list->proxies.size(), most_tested);
    for (std::size_t i = 0; i < count; ++i)
        tests.push_back(in_background(pool, [&, i] {
            return run_contained([&] { test(list->proxies[i * list->proxies.size() / count].name); });
        }));
    for (auto& one : tests) one.get(Wait());
    return found;
}

}  // namespace tolmo
