/*
 * Makes profile items from a table of kinds and puts downloads into them. A new item gets its uid,
 * its file name and a starting text in `file_data`, which callers may replace. First downloads and
 * refreshes share one function for the fields they renew, so both treat options alike. A refresh
 * works on a copy of the item, adds missing companions to the list and then puts the copy back.
 */
#include "config/profile_items.h"

#include "base/unix_time.h"
#include "brask-tolmo-profile-script/script_run.h"
#include "utils/uid.h"

namespace tolmo {

namespace {

// What tells one sort of item from another; `content` is the text its file starts with.
struct Kind {
    std::string_view letter;  // with which its uids begin
    std::string_view type;
    std::string_view content;
};

constexpr Kind merge_kind{"m", "merge", "# Profile Enhancement Merge Template for Nimbro\n\n"};
constexpr Kind script_kind{"s", "script", default_script};
constexpr Kind rules_kind{"r", "rules",
                          "# Profile Enhancement Rules Template for Nimbro\n\n"
                          "prepend: []\n\nappend: []\n\ndelete: []\n"};
constexpr Kind proxies_kind{"p", "proxies",
                            "# Profile Enhancement Proxies Template for Nimbro\n\n"
                            "prepend: []\n\nappend: []\n\ndelete: []\n"};
constexpr Kind groups_kind{"g", "groups",
                           "# Profile Enhancement Groups Template for Nimbro\n\n"
                           "prepend: []\n\nappend: []\n\ndelete: []\n"};
// In the order of companion_rows.
constexpr std::array companion_kinds = {merge_kind, script_kind, rules_kind, proxies_kind, groups_kind};

constexpr Kind local_kind{"L", "local",
                          "# Profile Template for Nimbro\n\nproxies: []\n\nproxy-groups: []\n\nrules: []\n"};

constexpr Kind remote_kind{"R", "remote", ""};

// Without `uid` a new one is made from the kind's letter. The file is named after it, so "Merge"
// gets "Merge.yaml" and "Script" gets "Script.js".
PrfItem new_item(Kind const& kind, std::optional<std::string_view> uid = {}) {
    Text name = uid ? Text(*uid) : Text(make_uid(kind.letter));
    return {
        .uid = name,
        .itype = kind.type,
        .file = fmt::format("{}.{}", name, kind.type == "script" ? "js" : "yaml"),
        .updated = unix_time(),
        .file_data = kind.content,
    };
}

// Sets the fields that every download renews.
void take_download(PrfItem& item, std::optional<PrfOption> const& requested, RemoteProfileData data) {
    auto const wanted = requested.value_or(PrfOption());
    // An interval in the request wins over the one that came with the download: with 60 and 1440,
    // 60 is kept. Automatic updates are on unless the request says otherwise.
    PrfOption lasting{
        .update_interval = wanted.update_interval ? wanted.update_interval : data.update_interval,
        .allow_auto_update = wanted.allow_auto_update.value_or(true)};
    for (auto const& row : companion_rows) lasting.*row.uid = wanted.*row.uid;
    item.option = merge_options(item.option, lasting);
    // With a user agent in the request the download says nothing new about this, so the item's
    // earlier value stays.
    if (!wanted.user_agent)
        item.needs_core_agent = data.needs_core_agent ? std::optional(true) : std::nullopt;
    item.extra = data.extra;
    item.home = std::move(data.home);
    item.updated = unix_time();
    item.file_data = std::move(data.file_data);
}

}  // namespace

std::vector<PrfItem> new_shared_items() {
    std::vector items{new_item(merge_kind, "Merge"), new_item(script_kind, "Script")};
    items[0].file_data = fmt::format("{}{}", merge_kind.content, "profile:\n  store-selected: true\n");
    return items;
}

PrfItem new_local_profile(ProfileCreate const& form, std::optional<Text> content) {
    auto item = new_item(local_kind);
    item.name = form.name.value_or("Local File");
    item.desc = form.desc.value_or("");
    item.option = form.option.value_or(PrfOption());
    if (content) item.file_data = std::move(content);
    return item;
}

PrfItem new_remote_profile(ProfileCreate const& form, RemoteProfileData data) {
    auto item = new_item(remote_kind);
    // The name from the form comes first, then the download's file name, then the fixed text.
    item.name = form.name.value_or(data.file_name.value_or("Remote File"));
    item.desc = form.desc;
    item.url = data.url;
    item.option = form.option;
    // Must come last: it empties `data`, whose name and address are read above, and merges into
    // the option set just before.
    take_download(item, form.option, std::move(data));
    return item;
}

Result<> take_refresh(IProfiles& profiles, std::string_view uid, std::string_view url,
                      std::optional<PrfOption> const& given, RemoteProfileData data) {
    auto item = *TRY(profiles.get_item(uid));  // a copy, since new companions move the items
    // The download was made for `url`; if the item has been given another since, its content would
    // belong to the wrong source.
    if (item.itype != "remote" || item.url != url) return fail("profile source changed during refresh");
    // Only the file name of this new item is used, so it carries a fresh uid and not the item's
    // own.
    if (!item.file) item.file = new_item(remote_kind).file;
    take_download(item, merge_options(item.option, given), std::move(data));
    // Writes the new uids into the copy's option; they reach the list with the assignment below.
    add_companions(profiles, *item.option);
    *profiles.edit_item(uid) = std::move(item);
    return {};
}

// `option` must not lie inside the list itself: push_item can move the items, which would leave
// the reference dangling.
void add_companions(IProfiles& profiles, PrfOption& option) {
    // Both arrays are read with the same index, so a kind added to one needs its row at the same
    // place in the other.
    for (std::size_t i = 0; i < companion_kinds.size(); ++i) {
        auto& uid = option.*companion_rows[i].uid;
        if (uid) continue;
        auto companion = new_item(companion_kinds[i]);
        uid = companion.uid;
        profiles.push_item(std::move(companion));
    }
}

}  // namespace tolmo
