/*
 * Writes or removes the record of a chosen node in the current profile. Both public functions pass
 * a small edit to `edit_selected`, which applies it within `edit_profiles` and, only if something
 * changed, withdraws the pending request to restore nodes and has the pages refresh.
 */
#include "core/selection/selected_node.h"

#include "config/profile_list.h"

namespace tolmo {

namespace {

// Returns whether it changed anything.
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

// Returns false if there is no list or no record for the group, so that nothing is announced then.
bool forget(std::optional<std::vector<PrfSelected>>& selected, std::string_view group) {
    if (!selected || std::erase_if(*selected, [&](auto const& record) { return record.name == group; }) == 0)
        return false;
    // A list without records becomes an absent one again, as it is before the first choice.
    if (selected->empty()) selected.reset();
    return true;
}

// `edit` returns whether it has changed anything.
Result<> edit_selected(Config& config, SelectedNodesActivator& activator, PageEvents& events,
                       Wait const& wait,
                       std::function<bool(std::optional<std::vector<PrfSelected>>&)> const& edit) {
    bool has_changed = TRY(edit_profiles(config, wait, [&](IProfiles& profiles) -> Result<bool> {
        // Without a current profile, or an item for it, this gives false: the call succeeds and
        // changes nothing.
        auto* item = profiles.current ? profiles.edit_item(*profiles.current) : nullptr;
        return item && edit(item->selected);
    }));
    if (!has_changed) return {};
    // Reached only after the edit has succeeded, since TRY returns early on a failure.
    activator.withdraw();
    events.announce_refresh(TolmoEvent::RefreshProfiles);
    return {};
}

}  // namespace

Result<> save_selected_node(Config& config, SelectedNodesActivator& activator, PageEvents& events,
                            Wait const& wait, std::string_view group, std::string_view node) {
    return edit_selected(config, activator, events, wait, [&](auto& selected) {
        // An absent list can be created here without leaving an empty one behind, because
        // `remember` then finds no record and adds one.
        if (!selected) selected.emplace();
        return remember(*selected, group, node);
    });
}

Result<> clear_selected_node(Config& config, SelectedNodesActivator& activator, PageEvents& events,
                             Wait const& wait, std::string_view group) {
    return edit_selected(config, activator, events, wait,
                         [&](auto& selected) { return forget(selected, group); });
}

}  // namespace tolmo
