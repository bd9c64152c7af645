/*
 * Keeps an ordered list of items together with the uid of the current one while items are looked
 * up, added, patched, moved and deleted. Items name their companions by uid in their option;
 * deletion and the test for what the core runs with follow these names through companion_rows.
 * Lookups hand out pointers into the vector, so a pointer must not be kept across push_item,
 * reorder or delete_item.
 */
#include "brask-tolmo-profile/profiles.h"

#include "base/folder.h"
#include "brask-tolmo-profile/errors.h"

namespace tolmo {

namespace {

bool is_profile(PrfItem const& item) { return item.itype == "remote" || item.itype == "local"; }

// Null if no item has this uid.
auto* find_item(auto& items, std::string_view uid) {
    // Without a list both pointers are null, so the loop doesn't run and the result is null. An
    // item without a uid matches nothing, not even "".
    auto* item = items ? items->data() : nullptr;
    auto* end = item + (items ? items->size() : 0);
    while (item != end && item->uid != uid) ++item;
    return item == end ? nullptr : item;
}

// The item must lie in this vector. It is copied first, because erasing shifts later items into
// its place and invalidates the pointer.
PrfItem take_out(std::vector<PrfItem>& items, PrfItem const* item) {
    auto taken = *item;
    items.erase(items.begin() + (item - items.data()));
    return taken;
}

// Only uids that the item names itself; the shared ones that stand in for absent names are not
// added.
std::vector<Text> companions_of(PrfItem const& item) {
    std::vector<Text> uids;
    for (auto const& row : companion_rows)
        if (item.option && (*item.option).*row.uid) uids.push_back(*((*item.option).*row.uid));
    return uids;
}

// Whether a companion is used by one of these items, or by all profiles.
bool is_needed(std::string_view uid, std::vector<PrfItem> const& items) {
    // A shared uid such as "Merge" counts as needed even when no item names it.
    return std::ranges::count(companion_rows, uid, &CompanionRow::shared_uid) > 0 ||
           std::ranges::any_of(items, [&](auto const& item) {
               return std::ranges::count(companions_of(item), uid, &Text::view) > 0;
           });
}

}  // namespace

std::optional<PrfOption> merge_options(std::optional<PrfOption> const& base,
                                       std::optional<PrfOption> const& overlay) {
    // With one side absent the other is the result, and with both absent there is none.
    if (!base || !overlay) return base ? base : overlay;
    auto merged = *base;
    merge(merged, *overlay);
    return merged;
}

// Looking up

Result<PrfItem const*> IProfiles::get_item(std::string_view uid) const {
    if (auto const* item = find_item(items, uid)) return item;
    return ProfileNotFound{std::string(uid)};
}

// Also null when current holds a uid that no item has.
PrfItem const* IProfiles::current_item() const { return current ? find_item(items, *current) : nullptr; }

std::map<Text, Text> IProfiles::chosen_nodes(std::string_view uid) const {
    std::map<Text, Text> nodes;
    auto const* item = find_item(items, uid);
    if (item && item->selected)
        for (auto const& [group, node] : *item->selected)
            if (group)
                nodes[*group] = node.value_or("");  // of several records for a group, the last one counts
    // Done after the loop so that a later record without a node cancels an earlier one: G with A,
    // then G with null, leaves no entry for G.
    std::erase_if(nodes, [](auto const& choice) { return choice.second.empty(); });
    return nodes;
}

bool IProfiles::is_current_or_companion(std::string_view uid) const {
    if (current == uid) return true;
    auto const* item = current_item();
    if (!item) return false;
    if (uid == "Merge" || uid == "Script") return true;  // laid over every profile, beside its own
    // A shared item counts only where the profile names none of its own: with rules "r1", "r1"
    // matches and "Rules" doesn't.
    auto option = item->option.value_or(PrfOption());
    return std::ranges::any_of(
        companion_rows, [&](auto const& row) { return (option.*row.uid).value_or(row.shared_uid) == uid; });
}

std::vector<IProfiles::MenuEntry> IProfiles::profile_menu_entries() const {
    std::vector<MenuEntry> entries;
    if (!items) return entries;
    for (auto const& item : *items)
        if (item.uid && item.name) entries.push_back({*item.uid, *item.name, item.uid == current});
    return entries;
}

// Changing

PrfItem* IProfiles::edit_item(std::string_view uid) { return find_item(items, uid); }

void IProfiles::set_current(std::optional<Text> const& uid) {
    // The list comes into being even if the uid is null or unknown.
    if (!items) items.emplace();
    if (uid && edit_item(*uid)) current = uid;
}

// Needs an existing list. The search doesn't wrap round and skips companions: in R1 (remote), m1
// (merge), L1 (local), R1 gives way to L1, and L1 to none.
void IProfiles::pass_over_current() {
    auto const at = std::ranges::find(*items, current, &PrfItem::uid);
    auto const next = at == items->end() ? at : std::find_if(at + 1, items->end(), is_profile);
    current = next == items->end() ? std::nullopt : next->uid;
}

void IProfiles::push_item(PrfItem item) {
    // Read before the move below empties the item. A companion never becomes current this way.
    if (!current && is_profile(item)) current = item.uid;
    if (!items) items.emplace();
    items->push_back(std::move(item));
}

Result<> IProfiles::patch_item(std::string_view uid, ProfilePatch const& patch) {
    auto* item = edit_item(uid);
    if (!item) return fail("failed to find the profile item \"uid:{}\"", uid);
    // Must come before the merge, after which both urls would be equal. A patch with the same url
    // keeps the flag.
    if (patch.url && patch.url != item->url) item->needs_core_agent.reset();
    merge<PrfItem>(*item, patch);
    return {};
}

bool IProfiles::reorder(std::string_view active_uid, std::string_view over_uid) {
    if (!items) return false;
    auto last = [&](std::string_view uid) {
        // Searches from the back, so the last item with the uid is taken; base() points one behind
        // it, hence the - 1.
        auto found =
            std::find_if(items->rbegin(), items->rend(), [&](auto const& item) { return item.uid == uid; });
        return found == items->rend() ? items->end() : found.base() - 1;
    };
    auto active = last(active_uid), over = last(over_uid);
    if (active == items->end() || over == items->end()) return false;
    // The items between shift by one to close the gap. In A B C D, moving A to C gives B C A D,
    // and moving D to B gives A D B C.
    if (active < over)
        std::rotate(active, active + 1, over + 1);
    else
        std::rotate(over, active, active + 1);
    return true;
}

Result<IProfiles::Deletion> IProfiles::delete_item(std::string_view uid) {
    auto const* item = TRY(get_item(uid));
    // Taken out before its companions are checked, so that its own references don't keep them.
    // Companions of companions aren't followed.
    std::vector removed{take_out(*items, item)};
    for (auto const& companion_uid : companions_of(removed.front()))
        if (auto const* companion = edit_item(companion_uid); companion && !is_needed(companion_uid, *items))
            removed.push_back(take_out(*items, companion));

    bool const was_current = !current || std::ranges::count(removed, current, &PrfItem::uid) > 0;
    // Also chosen anew if nothing was current. Unlike pass_over_current, this starts at the top of
    // the list.
    if (was_current) {
        auto next = std::ranges::find_if(*items, is_profile);
        current = next == items->end() ? std::nullopt : next->uid;
    }
    Deletion deletion{.was_current = was_current};
    // Compared with the items that remain: a file that one of them still names is left out. The
    // files are only reported, not removed here.
    for (auto const& item : removed)
        if (item.file && std::ranges::count(*items, item.file, &PrfItem::file) == 0)
            deletion.files.push_back(*item.file);
    return deletion;
}

Result<> validate_profile_file_name(std::string_view name) {
    // On Windows, "C:name" is a path on another drive and never a file's name. Refused here too, so that a list of profiles
    // means the same on each system that it is copied to.
    bool is_drive = name.size() >= 2 && name[1] == ':' && std::isalpha(static_cast<unsigned char>(name[0]));
    if (is_drive || !is_bare_file_name(name)) return fail("profile file must be a single filename");
    return {};
}

}  // namespace tolmo
