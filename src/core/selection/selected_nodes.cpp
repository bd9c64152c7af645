/*
 * Keeps the user's choices in the current profile's records and makes the activator repeat what a
 * choice may have interrupted. Saving and clearing differ only in the edit they pass to
 * `edit_selected`; a request and a refresh follow only if that edit changed a record.
 */
#include "core/selection/selected_nodes.h"

#include "config/profile_list.h"

namespace tolmo {

namespace {

// Returns whether it changed anything. Of several records for a group, the last one counts.
bool remember(std::vector<PrfSelected>& selected, std::string_view group, std::string_view node) {
    // Searched from the back: with A on x and later A on z, it is z that gets compared and
    // replaced.
    auto record = std::ranges::find(selected.rbegin(), selected.rend(), group, &PrfSelected::name);
    if (record == selected.rend()) {
        selected.push_back({group, node});
        return true;
    }
    if (record->now == node) return false;
    record->now = node;
    return true;
}

// Erases each record of the group, since an earlier one would otherwise become the last and count
// again.
bool forget(std::optional<std::vector<PrfSelected>>& selected, std::string_view group) {
    if (!selected || std::erase_if(*selected, [&](auto const& record) { return record.name == group; }) == 0)
        return false;
    if (selected->empty()) selected.reset();
    return true;
}

}  // namespace

// `edit` returns whether it has changed anything.
Result<> SelectedNodes::edit_selected(Wait const& wait, std::function<bool(Records&)> const& edit) {
    bool const has_changed = TRY(edit_profiles(needs_.config, wait, [&](IProfiles& profiles) -> Result<bool> {
        auto* item = profiles.current ? profiles.edit_item(*profiles.current) : nullptr;
        return item && edit(item->selected);
    }));
    // Choosing the same node again ends here, so it neither restarts the activation nor refreshes
    // the pages.
    if (!has_changed) return {};
    // Comes after the edit because the request itself carries no nodes. While a choice is still
    // held, the activator puts the repetition off until that ends.
    needs_.activator.begin_anew();
    needs_.events.announce_refresh(TolmoEvent::RefreshProfiles);
    return {};
}

Result<> SelectedNodes::save_selected_node(Wait const& wait, std::string const& group,
                                           std::string const& node) {
    return edit_selected(wait, [&](Records& selected) {
        if (!selected) selected.emplace();
        return remember(*selected, group, node);
    });
}

Result<> SelectedNodes::clear_selected_node(Wait const& wait, std::string const& group) {
    return edit_selected(wait, [&](Records& selected) { return forget(selected, group); });
}

}  // namespace tolmo
