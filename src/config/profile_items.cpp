#include "config/profile_items.h"

#include "brask-tolmo-profile-script/script_run.h"
#include "utils/uid.h"

namespace tolmo {

namespace {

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

std::uint64_t now() { return static_cast<std::uint64_t>(std::time(nullptr)); }

PrfItem new_item(Kind const& kind, std::optional<std::string_view> uid = {}) {
    Text name = uid ? Text(*uid) : Text(make_uid(kind.letter));
    return {
        .uid = name,
        .itype = kind.type,
        .file = fmt::format("{}.{}", name, kind.type == "script" ? "js" : "yaml"),
        .updated = now(),
        .file_data = kind.content,
    };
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

void add_companions(IProfiles& profiles, PrfOption& option) {
    for (std::size_t i = 0; i < companion_kinds.size(); ++i) {
        auto& uid = option.*companion_rows[i].uid;
        if (uid) continue;
        auto companion = new_item(companion_kinds[i]);
        uid = companion.uid;
        profiles.push_item(std::move(companion));
    }
}

}  // namespace tolmo
