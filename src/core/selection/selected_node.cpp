#include "core/selection/selected_node.h"

#include "config/profile_list.h"

namespace tolmo {

namespace {

// Says whether it is news.
bool remember(std::vector<PrfSelected>& selected, std::string_view group, std::string_view node) {
    auto record = std::ranges::find(selected, group, &PrfSelected::name);
    if (record == selected.end()) {
        selected.push_back({group, node});
        return true;
    }
    if (record->now == node) return false;
    record->now = node;
    return true;
}

}  // namespace

Result<> save_selected_node(Config& config, SelectedNodesActivator& activator, PageEvents& events,
                            Wait const& wait, std::string_view group, std::string_view node) {
    bool is_news = TRY(edit_profiles(config, wait, [&](IProfiles& profiles) -> Result<bool> {
        auto* item = profiles.current ? profiles.edit_item(*profiles.current) : nullptr;
        if (!item) return false;
        if (!item->selected) item->selected.emplace();
        return remember(*item->selected, group, node);
    }));
    if (!is_news) return {};
    activator.withdraw();
    events.announce_refresh(TolmoEvent::RefreshProfiles);
    return {};
}

}  // namespace tolmo
