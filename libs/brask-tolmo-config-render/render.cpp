#include "brask-tolmo-config-render/render.h"

#include <algorithm>
#include <cmath>

#include "base/ascii_lower.h"
#include "base/number.h"
#include "brask-tolmo-config-render/config_keys.h"
#include "brask-tolmo-config-render/leave_out_nodes.h"
#include "brask-tolmo-config-render/own_access.h"
#include "brask-tolmo-config-render/profile_keys.h"
#include "brask-tolmo-config-render/proxies.h"
#include "brask-tolmo-config-render/targets.h"
#include "brask-tolmo-config-render/tun_check.h"
#include "brask-tolmo-config-render/tun_dns.h"
#include "data/content.h"
#include "data/core_boolean.h"
#include "platform/address.h"

namespace tolmo {

namespace {

ChainItemHandle item(ChainType type, std::string uid = "") {
    ChainItem item{.uid = std::move(uid), .type = type};
    if (type == ChainType::Script) item.script = default_script;
    return std::make_shared<ChainItem const>(std::move(item));
}

void apply_seq_edits(Mapping& config, ProfileChainInputs const& profile) {
    if (profile.profile_rules->type == ChainType::Rules)
        apply_seq_map(config, profile.profile_rules->edits, "rules");
    if (profile.profile_proxies->type == ChainType::Proxies)
        apply_seq_map(config, profile.profile_proxies->edits, "proxies");
    if (profile.profile_groups->type == ChainType::Groups)
        apply_seq_map(config, profile.profile_groups->edits, "proxy-groups");
}

std::set<std::string> top_level_keys(Mapping const& config) {
    std::set<std::string> keys;
    for (auto const& [key, value] : config)
        if (auto* text = key.untagged().text()) keys.insert(ascii_lower(*text));
    return keys;
}

// A program that has its own DNS, as browsers do, comes with an address alone, and rules by name would pass it by. The core
// can read the name from what the program sends first. Its price: on ports 80 and 443, the core ends a connection to an address
// if the program waits for the server's first word. After the third one it lets that address be.
void let_rules_by_name_count(Mapping& config) {
    if (config.contains("sniffer")) return;
    // Programs remember the addresses that an earlier core has made up for names. By itself, the core refuses those at once, but
    // one whose name it has read it would dial. With "store-fake-ip" it would know them, but make each new name wait for 20 ms, and
    // forget all at the first reload.
    List made_up;
    for (auto key : {"fake-ip-range", "fake-ip-range6"})
        if (auto const* range = config["dns"].untagged()[key].untagged().text();
            range && IpPrefix::parse(*range))
            made_up.append(*range);
    config.set("sniffer",
               Mapping{{"enable", true},
                       {"parse-pure-ip", true},
                       {"override-destination", false},
                       {"skip-dst-address", std::move(made_up)},
                       {"sniff", Mapping{{"TLS", Mapping()}, {"HTTP", Mapping()}, {"QUIC", Mapping()}}}});
}

void make_tun_work(Mapping& config, std::vector<std::string>& left_out) {
    for (auto const& [key, _] : find_tun_faults(config)) {
        auto const value = edit_section(config, "tun").remove_in_order(key);
        left_out.push_back(describe_setting(fmt::format("tun.{}", key), *value));
    }
    if (!ensure_dns_answers(config)) left_out.emplace_back("dns.enable");
    let_rules_by_name_count(config);
}

// The core shows a 0 there until it has tried all lists, and Mihomo::has_loaded() relies on that. As a setting, it stands
// for no updates. Beyond some centuries, the core would end.
void show_when_loaded(Mapping& config) {
    auto const hours = config["geo-update-interval"].untagged().number();
    if (!hours || (std::abs(*hours) >= 1 && *hours < 2e6)) return;
    config.remove_in_order("geo-update-interval");
    config.set("geo-auto-update", false);
}

// The core ends at its start if it shall test a group's nodes or ask for the time after a while like -1, and its check doesn't
// notice.
void remove_unusable_intervals(Mapping& config) {
    auto const is_unusable = [](Value const& owner) {
        auto const& interval = owner.untagged()["interval"].untagged();
        auto const* text = interval.text();
        auto const number = text && !text->empty() ? parse_decimal<std::uint32_t>(*text).value_or(UINT32_MAX)
                                                   : interval.number().value_or(0);
        return number < 0 || number > 1e8;
    };
    auto const remove = [](Value& owner) { owner.edit_untagged().mapping()->remove_in_order("interval"); };
    if (is_unusable(config["ntp"])) remove(*config.edit("ntp"));
    if (std::ranges::any_of(list_in(config["proxy-groups"]), is_unusable))
        for (auto& group : config.edit("proxy-groups")->edit_untagged().list()->edit())
            if (is_unusable(group)) remove(group);
    for (auto const& [name, provider] : Mapping(mapping_in(config["proxy-providers"]))) {
        if (!is_unusable(provider.untagged()["health-check"])) continue;
        auto changed = provider;
        remove(*changed.edit_untagged().mapping()->edit("health-check"));
        config.edit("proxy-providers")->edit_untagged().mapping()->set(name, std::move(changed));
    }
}

// The core opens its ports at this address alone. This machine's own programs look for them at 127.0.0.1, so rather than
// those, the others are kept out.
void close_lan_at_one_address(Mapping& config, std::vector<std::string>& left_out) {
    auto const address = config["bind-address"].untagged();
    if (!core_boolean(config["allow-lan"]).value_or(false) || address.is_null() || address == Value("") ||
        address == Value("*"))
        return;
    auto const ip = address.text() ? IpAddress::parse(without_brackets(*address.text())) : std::nullopt;
    if (ip && ip->is_unspecified()) {
        config.set("bind-address", "*");  // the same, in the core's own spelling
        return;
    }
    left_out.push_back(describe_setting("bind-address", address));
    config.set("allow-lan", false);
    keep_dns_port_local(config);
}

// While the controller is off, nobody sees the dashboard. Its download can hold up each start and reload by a
// minute.
void remove_unused_dashboard(Mapping& config) {
    if (config["external-controller"] != Value("")) return;
    for (auto key : {"external-ui", "external-ui-url", "external-ui-name"}) config.remove_in_order(key);
}

}  // namespace

ProfileChainInputs::ProfileChainInputs()
    : profile_merge(item(ChainType::Merge)),
      profile_script(item(ChainType::Script)),
      profile_rules(item(ChainType::Rules)),
      profile_proxies(item(ChainType::Proxies)),
      profile_groups(item(ChainType::Groups)),
      global_merge(item(ChainType::Merge, "Merge")),
      global_script(item(ChainType::Script, "Script")) {}

RenderResult render_config(RenderInputs inputs, Wait const& wait) {
    auto const& profile = inputs.profile;
    auto config = std::move(inputs.profile.config);
    lowercase_config_keys(config);  // or a subscription's "Secret" would later replace the user's "secret"
    for (auto section : {"dns", "tun", "ntp", "tls"}) untag_section_keys(config, section);
    spell_item_keys(config);
    RenderResult result;
    result.node_use.has_nodes = has_nodes(config);
    auto const* own_rules = config["rules"].untagged().list();
    bool const lacks_rules = profile.is_subscription && (!own_rules || own_rules->empty());
    if (profile.is_subscription) result.left_out_keys = remove_foreign_profile_keys(config);
    auto const subscription = profile.is_subscription ? config : Mapping();
    apply_seq_edits(config, profile);
    result.present_keys = top_level_keys(config);

    overlay_base_config(config, inputs.base_config, inputs.listeners);
    if (inputs.enable_builtin_enhanced) run_builtin_hy_alpn(config);
    prepare_tun_dns(config, inputs.enable_tun_mode);
    AcceptedOverride accepted;
    if (inputs.dns_override) accepted = apply_dns_override(config, *std::move(inputs.dns_override));
    keep_dns_port_local(config);
    if (accepted.dns.contains("listen")) accepted.dns.set("listen", config["dns"]["listen"]);

    auto const guard = take_guarded_keys(config, present_tun_keys(inputs.base_config), accepted);
    ItemContext const context{profile.profile_name, guard, wait};
    apply_item_pair(config, result.present_keys, result.item_logs, *profile.global_merge,
                    *profile.global_script, context);
    apply_item_pair(config, result.present_keys, result.item_logs, *profile.profile_merge,
                    *profile.profile_script, context);
    result.discarded_keys = collect_discarded_keys(guard, guard.own, snapshot_guarded_keys(guard, config));
    restore_guarded_keys(guard, config);
    spell_item_keys(config);
    keep_own_lists_from(subscription, config);

    if (inputs.enable_tun_mode) make_tun_work(config, result.left_out_keys);
    ensure_tun_mtu(config);
    normalize_bind_address(config);
    close_lan_at_one_address(config, result.left_out_keys);
    let_this_machine_in(config);
    remove_unused_dashboard(config);
    show_when_loaded(config);
    remove_unusable_intervals(config);
    let_nodes_carry_udp(config);
    prune_proxy_group_references(config);
    fill_empty_groups(config, ForLists::Nothing);  // a node may yet be left out
    auto own_groups = profile.profile_groups->edits.prepend;
    std::ranges::copy(profile.profile_groups->edits.append, std::back_inserter(own_groups));
    result.node_use.lacks_rules = lacks_rules && lead_rest_to_nodes(config, own_groups);
    result.node_use.leaves_nodes_unused = leaves_nodes_unused(config);
    sort_config_keys(config);
    result.config = std::move(config);
    return result;
}

}  // namespace tolmo
