/*
 * Edits the "dns", "tun" and "hosts" sections of a configuration in place. prepare_tun_dns() turns
 * the core's DNS on, fills in what fake addresses need and writes the TUN switch, while
 * apply_dns_override() lays the user's entries over the profile's. Both finish the DNS section
 * with the same check for an IPv6 range, because either may have turned on its "ipv6".
 * leave_out_system_servers() is a separate step that rebuilds the section without certain servers.
 */
#include "brask-tolmo-config-render/tun_dns.h"

#include "base/ascii_lower.h"
#include "base/white_space.h"
#include "brask-tolmo-config-render/config_keys.h"
#include "brask-tolmo-logging/log.h"
#include "data/content.h"
#include "data/core_boolean.h"

namespace tolmo {

namespace {

// Fake addresses are what the core uses unless another mode is named.
bool uses_fake_ip(Mapping const& dns) {
    auto* mode = dns["enhanced-mode"].untagged().text();
    return !mode || *mode == "fake-ip";
}

void ensure_fake_ip_range6(Mapping& dns) {
    // This goes by the "ipv6" of the DNS section, not the one at the top, so callers must have
    // written it before.
    if (!core_boolean(dns["ipv6"]).value_or(false) || !uses_fake_ip(dns)) return;
    auto* range = dns["fake-ip-range6"].untagged().text();
    if (!range || is_blank(*range)) dns.set("fake-ip-range6", "2001:2::0/64");
}

bool is_empty_or_false(Value const& value) {
    // boolean(true) yields true for what isn't a boolean, so only a real false counts and the
    // number 0 is kept. The value isn't untagged, so a tagged null is kept as well.
    return value.is_null() || !value.boolean(true) || (value.text() && is_blank(*value.text())) ||
           (value.list() && value.list()->empty()) || (value.mapping() && value.mapping()->empty());
}

bool is_system(Value const& server) {
    auto const name = ascii_lower(text_in(server));
    return name == "system" || name.starts_with("system:") || name == "dhcp://system";
}

Mapping without_system(Mapping const& lists) {
    Mapping kept;
    for (auto const& [key, servers] : lists) {
        auto const* list = servers.untagged().list();
        // A single server is treated as a list of one. The erasing below works on this copy, so
        // the original can still be written back in its own form.
        auto others = list ? *list : List::of(servers);
        // The dot is looked for first, so servers for a domain are never searched. A list that was
        // empty before loses nothing and stays, whereas [system] becomes empty and its key is left
        // out.
        if (text_in(key).contains('.') || std::erase_if(others.edit(), is_system) == 0)
            kept.set(key, servers);
        else if (!others.empty())
            kept.set(key, std::move(others));
    }
    return kept;
}

}  // namespace

void leave_out_system_servers(Mapping& config) {
    if (!config["dns"].untagged().mapping()) return;
    auto dns = without_system(mapping_in(config["dns"]));
    // This must follow the removal, which may just have taken the last of these servers away.
    if (core_boolean(dns["respect-rules"]).value_or(false) && !dns.contains("proxy-server-nameserver"))
        dns.set("proxy-server-nameserver", List::of("223.5.5.5", "1.1.1.1"));  // the core wants one then
    // Policies are mappings inside the section, so the pass over its own keys doesn't look into
    // them.
    for (auto const key : {"nameserver-policy", "proxy-server-nameserver-policy"})
        if (auto const* policy = dns[key].untagged().mapping()) dns.set(key, without_system(*policy));
    config.set("dns", std::move(dns));
}

bool ensure_dns_answers(Mapping& config) {
    auto& dns = edit_section(config, "dns");
    // Read before the switch is overwritten, or the answer would always be true.
    bool const was_on = core_boolean(dns["enable"]).value_or(false);
    dns.set("enable", true);
    // The core refuses an empty list. Without the key it has servers of its own.
    if (auto const* servers = dns["nameserver"].untagged().list(); servers && servers->empty())
        dns.remove_in_order("nameserver");
    return was_on;
}

void prepare_tun_dns(Mapping& config, bool tun_enabled) {
    if (tun_enabled) {
        ensure_dns_answers(config);
        auto ipv6 = core_boolean(config["ipv6"]).value_or(false);
        auto& dns = edit_section(config, "dns");
        if (uses_fake_ip(dns)) {
            dns.set("ipv6", ipv6);
            // A key that is present but null counts as the profile's own choice and stays.
            if (!dns.contains("enhanced-mode")) dns.set("enhanced-mode", "fake-ip");
            if (!dns.contains("fake-ip-range")) dns.set("fake-ip-range", "198.18.0.1/16");
            ensure_fake_ip_range6(dns);
        }
    }
    edit_section(config, "tun").set("enable", tun_enabled);
}

AcceptedOverride apply_dns_override(Mapping& config, Mapping document) {
    AcceptedOverride accepted;
    // Taken out first, since the rest of the document may be read as keys of "dns", and "hosts"
    // would end up among them.
    auto hosts = document.remove("hosts");
    if (hosts && hosts->mapping() && !hosts->mapping()->empty()) {
        config.set("hosts", *hosts);
        accepted.hosts = std::move(hosts);
        log_debug(LogCategory::Core, "apply hosts configuration");
    }

    auto dns = document.remove("dns");
    // Hosts that were applied above stay applied.
    if (dns && !dns->mapping()) return accepted;
    for (auto const& [key, value] : dns ? *dns->mapping() : document)
        if (!is_empty_or_false(value)) accepted.dns.set(key, value);

    auto& section = edit_section(config, "dns");
    for (auto const& [key, value] : accepted.dns) section.set(key, value);
    // A range added here goes into the configuration but not into the accepted entries.
    ensure_fake_ip_range6(section);
    log_debug(LogCategory::Core, "apply dns_config.yaml");
    return accepted;
}

}  // namespace tolmo
