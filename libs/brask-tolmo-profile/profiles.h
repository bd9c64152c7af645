// The user's profiles: subscriptions and local configurations, and what is laid over them. This is
// the schema of "profiles.yaml" and of what the page gets to see of it.
#pragma once

#include "data/record.h"

namespace tolmo {

// The node that was last chosen in a proxy group.
struct PrfSelected {
    std::optional<Text> name;  // of the group
    std::optional<Text> now;   // of the node

    static constexpr Rules rules{.all_defaulted = true};
    static constexpr auto fields = std::array{
        field<&PrfSelected::name>("name"),
        field<&PrfSelected::now>("now"),
    };
};

// What a subscription's server says about its use, in bytes, and its end in Unix seconds.
struct PrfExtra {
    std::uint64_t upload = 0;
    std::uint64_t download = 0;
    std::uint64_t total = 0;
    std::uint64_t expire = 0;

    static constexpr auto fields = std::array{
        field<&PrfExtra::upload>("upload"),
        field<&PrfExtra::download>("download"),
        field<&PrfExtra::total>("total"),
        field<&PrfExtra::expire>("expire"),
    };
};

struct PrfOption {
    std::optional<Text> user_agent;
    std::optional<bool> with_proxy;                // download through the system's proxy
    std::optional<bool> self_proxy;                // download through our own core; wins over with_proxy
    std::optional<std::uint64_t> update_interval;  // minutes
    std::optional<std::uint64_t> timeout_seconds;
    std::optional<bool> danger_accept_invalid_certs;
    std::optional<bool> allow_auto_update;
    // The uids of the items that are laid over this one.
    std::optional<Text> merge;
    std::optional<Text> script;
    std::optional<Text> rule_edits;
    std::optional<Text> proxies;
    std::optional<Text> groups;

    static constexpr Rules rules{.all_defaulted = true};
    static constexpr auto fields = std::array{
        field<&PrfOption::user_agent>("user_agent").omitted(),
        field<&PrfOption::with_proxy>("with_proxy").omitted(),
        field<&PrfOption::self_proxy>("self_proxy").omitted(),
        field<&PrfOption::update_interval>("update_interval").omitted(),
        field<&PrfOption::timeout_seconds>("timeout_seconds")
            .omitted()
            .doc(" HTTP request timeout in seconds\n default is 60 seconds"),
        field<&PrfOption::danger_accept_invalid_certs>("danger_accept_invalid_certs")
            .omitted()
            .doc(" default is `false`"),
        field<&PrfOption::allow_auto_update>("allow_auto_update").omitted(),
        field<&PrfOption::merge>("merge"),
        field<&PrfOption::script>("script"),
        field<&PrfOption::rule_edits>("rules"),
        field<&PrfOption::proxies>("proxies"),
        field<&PrfOption::groups>("groups"),
    };
};

struct PrfItem {
    std::optional<Text> uid;
    std::optional<Text> itype;  // remote, local, merge, script, rules, proxies or groups
    std::optional<Text> name;
    std::optional<Text> file;  // in the profiles folder
    std::optional<Text> desc;
    std::optional<Text> url;
    std::optional<bool> needs_core_agent;  // the server at `url` gave no configuration to this program's own
    std::optional<std::vector<PrfSelected>> selected;
    std::optional<PrfExtra> extra;
    std::optional<std::uint64_t> updated;  // Unix seconds
    std::optional<PrfOption> option;
    std::optional<Text> home;       // the subscription's web page
    std::optional<Text> file_data;  // a new item's content, until its file is written

    static constexpr Rules rules{.all_defaulted = true};
    static constexpr auto fields = std::array{
        field<&PrfItem::uid>("uid"),
        field<&PrfItem::itype>("itype").key("type").doc(" enum value: remote | local | script | merge"),
        field<&PrfItem::name>("name"),
        field<&PrfItem::file>("file"),
        field<&PrfItem::desc>("desc").omitted(),
        field<&PrfItem::url>("url").omitted(),
        field<&PrfItem::needs_core_agent>("needs_core_agent").omitted(),
        field<&PrfItem::selected>("selected").omitted(),
        field<&PrfItem::extra>("extra").omitted(),
        field<&PrfItem::updated>("updated"),
        field<&PrfItem::option>("option").omitted(),
        field<&PrfItem::home>("home").omitted(),
        field<&PrfItem::file_data>("file_data").in_memory(),
    };
};

// What the page may change of an item; what is absent stays.
struct ProfilePatch : PrfItem {
    static constexpr auto fields = std::array{
        field<&PrfItem::itype>("itype").key("type"),
        field<&PrfItem::name>("name"),
        field<&PrfItem::desc>("desc"),
        field<&PrfItem::file>("file"),
        field<&PrfItem::url>("url"),
        field<&PrfItem::selected>("selected"),
        field<&PrfItem::extra>("extra"),
        field<&PrfItem::updated>("updated").machine_word(),
        field<&PrfItem::option>("option"),
    };
};

// What the page says of a new item.
struct ProfileCreate : PrfItem {
    static constexpr auto fields = std::array{
        field<&PrfItem::itype>("itype").key("type"),
        field<&PrfItem::name>("name"),
        field<&PrfItem::desc>("desc"),
        field<&PrfItem::url>("url"),
        field<&PrfItem::option>("option"),
    };
};

// The items that a profile can have laid over it: where it names each of them, and the one that all
// profiles without one of their own share.
struct CompanionRow {
    std::optional<Text> PrfOption::* uid;
    std::string_view shared_uid;
};
inline constexpr std::array<CompanionRow, 5> companion_rows = {{
    {&PrfOption::merge, "Merge"},
    {&PrfOption::script, "Script"},
    {&PrfOption::rule_edits, "Rules"},
    {&PrfOption::proxies, "Proxies"},
    {&PrfOption::groups, "Groups"},
}};

// The base with all that the overlay has in its place.
std::optional<PrfOption> merge_options(std::optional<PrfOption> const& base,
                                       std::optional<PrfOption> const& overlay);

// The list of profiles. Uids needn't be unique: the first item with a uid is meant.
struct IProfiles {
    std::optional<Text> current;  // the uid of the profile that the core runs with
    std::optional<std::vector<PrfItem>> items;

    static constexpr Rules rules{.all_defaulted = true, .doc = " Define the `profiles.yaml` schema"};
    static constexpr auto fields = std::array{
        field<&IProfiles::current>("current"),
        field<&IProfiles::items>("items"),
    };

    Result<PrfItem const*> get_item(std::string_view uid) const;
    PrfItem const* current_item() const;  // null without one
    // What the user has chosen in this profile, by the groups.
    std::map<Text, Text> chosen_nodes(std::string_view uid) const;
    // Whether the core's configuration is built from this item.
    bool is_current_or_companion(std::string_view uid) const;

    // To change the item in place; null without one.
    PrfItem* edit_item(std::string_view uid);
    // A uid that no item has changes nothing.
    void set_current(std::optional<Text> const& uid);
    // The profile behind the current one takes its place, or none behind the last.
    void pass_over_current();
    // The first profile of its own becomes the current one.
    void push_item(PrfItem item);
    Result<> patch_item(std::string_view uid, ProfilePatch const& patch);
    // Moves an item to the place of another. False if either isn't there.
    bool reorder(std::string_view active_uid, std::string_view over_uid);

    struct Deletion {
        std::vector<Text> files;  // that no other item has
        bool was_current;         // another one may be current now
    };
    // Takes out an item, and what was laid over it alone.
    Result<Deletion> delete_item(std::string_view uid);

    struct MenuEntry {
        Text uid;
        Text name;
        bool is_current;
    };
    std::vector<MenuEntry> profile_menu_entries() const;
};

// Whether a profile's file may have this name: one component, nothing that leads elsewhere.
Result<> validate_profile_file_name(std::string_view name);

}  // namespace tolmo
