#include "core/tray/tray_menu.h"

#include <fmt/ranges.h>
#include <gmock/gmock.h>

#include "brask-tolmo-i18n/translation.h"
#include "data/yaml.h"

namespace tolmo {
namespace {

using testing::HasSubstr;

// "*" marks a checked item, "!" a disabled one; accelerators stand in angle brackets.
std::string outline(std::vector<TrayIcon::Item> const& items) {
    std::vector<std::string> texts;
    for (auto const& item : items) {
        auto& text = texts.emplace_back(item.kind == TrayIcon::Item::Kind::Separator ? "-" : item.text.str());
        text.insert(0, fmt::format("{}{}", item.enabled ? "" : "!", item.checked ? "*" : ""));
        if (!item.accelerator.empty()) text += fmt::format(" <{}>", item.accelerator);
        if (item.kind == TrayIcon::Item::Kind::Submenu) text += fmt::format(" [{}]", outline(item.items));
    }
    return fmt::format("{}", fmt::join(texts, ", "));
}

std::vector<TrayGroup> groups() {
    corelink::Proxies core;
    auto add_node = [&](std::string_view name, std::vector<std::uint16_t> const& delays) {
        auto& history = core.proxies[name].history;
        for (auto delay : delays) history.push_back({.delay = delay});
    };
    add_node("fast", {500, 9999});
    add_node("slow", {10000});
    add_node("dead", {80, 0});
    core.proxies["GLOBAL"] = {.all = {{"A"}}, .now = "A"};
    core.proxies["unlisted"] = {.all = {{"dead"}}};
    core.proxies["A"] = {.all = {{"slow", "unknown"}}, .now = "unknown"};
    core.proxies["B"] = {.all = {{"fast"}}};
    core.proxies["hidden"] = {.all = {{"fast"}}, .hidden = true};
    core.proxies["empty"].all.emplace();
    return collect_tray_groups(core, *read_yaml("proxy-groups: [{name: B}, 7, {name: A}]")->mapping());
}

TEST(TrayMenu, FollowsTheStateAndTheSettings) {
    set_language("en");
    auto const profiles =
        read_yaml<IProfiles>("{current: b, items: [{uid: a, name: Home}, {uid: b, name: Work}, {uid: c}]}")
            .take();
    struct {
        TrayMenuState state;
        std::string_view settings, expected;
    } const cases[] = {
        {{.version = "1.2"},
         "{}",
         "Dashboard, -, Outbound Modes (Rule) [*Rule Mode, Global Mode, Direct Mode], -, Profiles [Home, "
         "*Work], "
         "Proxies [B [fast   | 9999ms], A [slow   | -ms, *unknown   | -ms], unlisted [dead   | -ms]], -, "
         "System Proxy, !TUN Mode, -, Lightweight Mode, Open Directory [Configuration Directory, Core "
         "Directory, "
         "Log Directory, Application Log, Core Log], More [Copy Environment Variables, Close All "
         "Connections, "
         "Restart Nimbro Core, Restart Application, Nimbro Version 1.2], -, Exit"},
        {{.mode = "global"},
         "{}",
         "(Global) [Rule Mode, *Global Mode, Direct Mode], -, Profiles [Home, *Work], "
         "Proxies [GLOBAL [*A   | -ms]], -"},
        {{.mode = "Direct"}, "{}", "(Rule) [Rule Mode, Global Mode, Direct Mode]"},
        {{.mode = "direct"},
         "tray_inline_outbound_modes: true",
         "-, Rule Mode, Global Mode, *Direct Mode, -"},
        {{}, "tray_proxy_groups_display_mode: inline", "*Work], B [fast   | 9999ms], A ["},
        {{.for_gnome = true},
         "tray_proxy_groups_display_mode: inline",
         "*Work], Proxies [B, A, unlisted], -"},
        {{}, "tray_proxy_groups_display_mode: disable", "*Work], -"},
        {{}, "tray_proxy_groups_display_mode: other", "*Work], -"},
        {{.system_proxy_on = true, .tun_on = true, .lightweight_on = true},
         "{}",
         "*System Proxy, !*TUN Mode, -, *Lightweight Mode"},
        {{.tun_capable = true},
         R"(hotkeys: ["toggle_system_proxy,Alt+1", "toggle_system_proxy,Alt+2,x", "toggle_system_proxy,Cmd+3",
                      "toggle_tun_mode,Ctrl+numpad1", entry_lightweight_mode])",
         "System Proxy <Alt+2>, TUN Mode, -, Lightweight Mode, "},
    };
    for (auto const& [state, settings, expected] : cases)
        EXPECT_THAT(outline(build_tray_menu(state, read_yaml<ITolmo>(settings).take(), profiles, groups())),
                    HasSubstr(std::string(expected)));
    EXPECT_THAT(outline(build_tray_menu({}, {}, {}, {})), HasSubstr("Profiles [], -"));
}

}  // namespace
}  // namespace tolmo
