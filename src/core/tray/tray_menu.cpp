#include "core/tray/tray_menu.h"

#include "base/ascii_lower.h"
#include "brask-tolmo-i18n/translation.h"
#include "core/hotkey_setting.h"
#include "core/tray/tray_entries.h"

namespace tolmo {

namespace {

// clang-format off
constexpr std::pair<std::string_view, std::string_view> english_texts[] = {
#include "brask-tolmo-i18n/texts/en.inc"
};
// clang-format on
constexpr bool has_text(TrayEntry const& entry) {
    return std::ranges::count(english_texts, entry.text, [](auto const& text) { return text.first; }) > 0;
}
static_assert(std::ranges::all_of(tray_entries, has_text), "an entry's text is missing in the translations");

// Panels take much longer for a large menu, and stand still meanwhile. Xfce's needs seconds once the delays of some thousand
// nodes have changed.
constexpr std::size_t most_groups = 500, most_members = 30'000, most_with_delays = 1500;

using Item = TrayIcon::Item;
using Items = std::vector<Item>;

Item action(TrayEntryId id) { return {.id = id.entry.id, .text = translate(id.entry.text)}; }

// For a profile and for a node.
Item check(Text id, Text text, bool checked) {
    return {.kind = Item::Kind::Check, .checked = checked, .id = std::move(id), .text = std::move(text)};
}

Item check(TrayEntryId id, bool checked) { return check(id.entry.id, translate(id.entry.text), checked); }

Item submenu(Text id, Text text, Items items) {
    return {
        .kind = Item::Kind::Submenu, .id = std::move(id), .text = std::move(text), .items = std::move(items)};
}

// The last entry for the function counts. Keys of the numeric pad and the command key are not shown.
std::string accelerator_of(HotkeyFunction function, ITolmo const& settings) {
    std::string accelerator;
    for (auto const& entry : value_of<&ITolmo::hotkeys>(settings)) {
        auto const setting = split_hotkey_setting(entry);
        if (!setting || setting->function != text_of(function)) continue;
        auto const key = ascii_lower(setting->shortcut);
        if (!key.contains("numpad") && !key.contains("cmd")) accelerator = setting->shortcut;
    }
    return accelerator;
}

Items profile_items(IProfiles const& profiles) {
    Items items;
    for (auto const& [uid, name, is_current] : profiles.profile_menu_entries())
        items.push_back(check(fmt::format("{}{}", profile_item_prefix, uid), name, is_current));
    return items;
}

// What the core calls "COMPATIBLE" stands in a group whose providers have no nodes.
Text label_of(TrayGroup::Member const& node, bool loading_providers) {
    if (node.name != "COMPATIBLE") return node.label;
    return translate(loading_providers ? "tray.loadingProviders" : "tray.noNodesYet");
}

Item make_proxy_node_item(TrayGroup const& group, TrayGroup::Member const& node, bool loading_providers) {
    auto item = check(fmt::format("{}{}_{}", node_item_prefix, group.name, node.name),
                      label_of(node, loading_providers), group.now == node.name);
    item.payload = {group.name, node.name};
    return item;
}

Item make_group_item(TrayMenuState const& state, TrayGroup const& group) {
    if (state.for_gnome || group.members.empty())
        return {.id = fmt::format("{}{}", group_item_prefix, group.name), .text = group.name};
    Items nodes;
    nodes.reserve(group.members.size());
    for (auto const& node : group.members)
        nodes.push_back(make_proxy_node_item(group, node, state.loading_providers));
    return submenu(fmt::format("proxy_group_{}", group.name), group.name, std::move(nodes));
}

Items build_tray_proxies_submenu(TrayMenuState const& state, std::span<TrayGroup const> groups) {
    Items items;
    for (auto const& group : groups) {
        if ((group.name == "GLOBAL") != (state.mode == "global")) continue;
        if (items.size() == most_groups) break;
        items.push_back(make_group_item(state, group));
    }
    return items;
}

Items proxy_items(TrayMenuState const& state, ITolmo const& settings, std::span<TrayGroup const> groups) {
    auto const display = value_of<&ITolmo::tray_proxy_groups_display_mode>(settings);
    if (display != "default" && display != "inline") return {};
    auto items = build_tray_proxies_submenu(state, groups);
    if ((display == "default" || state.for_gnome) && !items.empty()) {
        auto below = std::exchange(items, {});
        items.push_back(submenu("tray_proxies", translate("tray.proxies"), std::move(below)));
    }
    return items;
}

std::string outbound_modes_text(std::string_view mode) {
    auto const key = mode == "global" ? "tray.global" : mode == "direct" ? "tray.direct" : "tray.rule";
    return fmt::format("{} ({})", translate("tray.outboundModes"), translate(key));
}

Item open_dir_submenu() {
    return submenu("tray_open_dir", translate("tray.openDir"),
                   {
                       action("tray_conf_dir"),
                       action("tray_core_dir"),
                       action("tray_logs_dir"),
                       action("tray_app_log"),
                       action("tray_core_log"),
                   });
}

Item more_submenu(std::string_view version) {
    auto version_item = action("tray_tolmo_version");
    version_item.text = fmt::format("{} {}", version_item.text, version);
    return submenu("tray_more", translate("tray.more"),
                   {
                       action("tray_copy_env"),
                       action("tray_close_all_connections"),
                       action("tray_restart_brask"),
                       action("tray_restart_app"),
                       std::move(version_item),
                   });
}

// Of two groups with one name, the later position counts.
NameMap<std::size_t> proxy_group_order(std::optional<Mapping> const& runtime) {
    NameMap<std::size_t> order;
    auto const* groups = runtime ? (*runtime)["proxy-groups"].list() : nullptr;
    if (!groups) return order;
    for (std::size_t position = 0; auto const& group : *groups)
        if (auto const* name = group["name"].text()) order[*name] = position++;
    return order;
}

TrayGroup::Member describe_member(Text const& name, corelink::Proxies const& proxies, bool with_delay) {
    if (!with_delay) return {name.view(), name.view()};
    auto const* node = proxies.proxies.find(name);
    auto const delay = node && !node->history.empty() ? node->history.back().delay : 0;
    // A copy of the name, which would otherwise keep a whole block of the core's answer alive.
    return {name.view(),
            fmt::format("{}   | {}ms", name, delay >= 1 && delay <= 9999 ? std::to_string(delay) : "-")};
}

}  // namespace

std::vector<TrayGroup> collect_tray_groups(corelink::Proxies const& proxies,
                                           std::optional<Mapping> const& runtime) {
    std::vector<TrayGroup> groups;
    NameMap<TrayGroup::Member> members;  // most are in several groups, which share their texts
    auto const is_shown = [](corelink::Proxy const& group) {
        return group.all && !group.all->empty() && group.hidden != true;
    };
    std::size_t sum = 0;
    for (auto const& [_, proxy] : proxies.proxies)
        if (is_shown(proxy)) sum += proxy.all->size();
    for (auto const& [name, proxy] : proxies.proxies) {
        if (!is_shown(proxy)) continue;
        auto& group = groups.emplace_back(name, proxy.now);
        if (sum > most_members) continue;
        group.members.reserve(proxy.all->size());
        for (auto const& name : *proxy.all) {
            auto& member = members[name];
            if (member.label.empty()) member = describe_member(name, proxies, sum <= most_with_delays);
            group.members.push_back(member);
        }
    }
    std::ranges::stable_sort(groups, {}, [order = proxy_group_order(runtime)](TrayGroup const& group) {
        auto const* position = order.find(group.name);
        return position ? *position : SIZE_MAX;
    });
    return groups;
}

Items build_tray_menu(TrayMenuState const& state, ITolmo const& settings, IProfiles const& profiles,
                      std::span<TrayGroup const> groups) {
    using enum HotkeyFunction;
    auto with_key = [&](Item item, HotkeyFunction function) {
        item.accelerator = accelerator_of(function, settings);
        return item;
    };
    Items menu;
    auto add = [&](Item item) { menu.push_back(std::move(item)); };
    auto add_all = [&](Items items) { std::ranges::move(items, std::back_inserter(menu)); };
    auto add_separator = [&] { add({.kind = Item::Kind::Separator}); };

    add(with_key(action("tray_dashboard"), OpenOrCloseDashboard));
    add_separator();
    Items modes{
        with_key(check("tray_rule_mode", state.mode == "rule"), BraskModeRule),
        with_key(check("tray_global_mode", state.mode == "global"), BraskModeGlobal),
        with_key(check("tray_direct_mode", state.mode == "direct"), BraskModeDirect),
    };
    if (value_of<&ITolmo::tray_inline_outbound_modes>(settings))
        add_all(std::move(modes));
    else
        add(submenu("tray_outbound_modes", outbound_modes_text(state.mode), std::move(modes)));
    add_separator();
    add(submenu("tray_profiles", translate("tray.profiles"), profile_items(profiles)));
    add_all(proxy_items(state, settings, groups));
    add_separator();
    add(with_key(check("tray_system_proxy", state.system_proxy_on), ToggleSystemProxy));
    add(with_key(check("tray_tun_mode", state.tun_on), ToggleTunMode));
    menu.back().enabled = state.tun_capable;
    add_separator();
    add(with_key(check("tray_lightweight_mode", state.lightweight_on), EntryLightweightMode));
    add(open_dir_submenu());
    add(more_submenu(state.version));
    add_separator();
    add(with_key(action("tray_exit"), Quit));
    return menu;
}

}  // namespace tolmo
