#include "core/manager/moved_lists.h"

#include <algorithm>
#include <atomic>

#include "base/files.h"
#include "base/threads.h"
#include "brask-tolmo-config-render/core_name.h"
#include "brask-tolmo-logging/log.h"
#include "core/validate/core_files.h"
#include "data/content.h"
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

void MovedLists::let_earlier_stand_in(Mapping const& running, Mapping const& next, Wait const& wait) const {
    auto lists = find_moved_lists(running, next, "proxy-providers");
    std::vector<Text> providers;
    for (auto const& list : lists)
        if (list.nodes_of) providers.push_back(*list.nodes_of);
    if (!providers.empty() && !has_live_node(providers, Wait(wait, 10s)))
        std::erase_if(lists, [](MovedList const& list) { return list.nodes_of.has_value(); });
    std::ranges::move(find_moved_lists(running, next, "rule-providers"), std::back_inserter(lists));
    for (auto const& list : lists)
        if (auto const copied = copy_list(list); !copied) log_failure(LogCategory::Core, copied.failure());
}

// Also true if the core can't tell.
bool MovedLists::has_live_node(std::vector<Text> const& providers, Wait const& wait) const {
    constexpr std::size_t most_tested = 16;
    constexpr std::uint32_t time_limit = 3000;  // in milliseconds
    std::vector<Text> nodes;
    for (auto const& name : providers) {
        auto const provider = core.get_proxy_provider_by_name(name, wait);
        if (!provider) return true;
        for (auto const& node : provider->proxies) nodes.push_back(node.name);
    }
    std::atomic<bool> found = false;
    Wait const testing(wait);
    std::vector<Pending<bool>> tests;
    auto const count = std::min(nodes.size(), most_tested);
    for (std::size_t i = 0; i < count; ++i)
        tests.push_back(in_background(pool, [&, node = nodes[i * nodes.size() / count]] {
            return run_contained([&] {
                auto const answer = core.delay_proxy_by_name(node, "http://www.gstatic.com/generate_204",
                                                             time_limit, testing);
                if (answer && answer->delay == 0) return;
                found = true;
                testing.stop();
            });
        }));
    for (auto& test : tests) test.get(Wait());
    return found;
}

}  // namespace tolmo
