// The core's settings as it reports them.
#pragma once

#include "corelink/tuic_server.h"
#include "corelink/tun_config.h"

namespace tolmo::corelink {

// Download URLs of the core's geo databases.
struct GeoXUrl {
    Text geo_ip;
    Text mmdb;
    Text asn;
    Text geo_site;

    // No row below gives a key of its own, so each key comes from the member's name through this
    // one rule. Renaming a member therefore changes what is read and written.
    static constexpr auto rules = from_kebab_case;
    static constexpr auto fields = std::array{
        field<&GeoXUrl::geo_ip>(),
        field<&GeoXUrl::mmdb>(),
        field<&GeoXUrl::asn>(),
        field<&GeoXUrl::geo_site>(),
    };
};

// Filled from the answer to "GET /configs" and written out again for the page, by way of the row
// `get_base_config` in the table of endpoints.
struct BaseConfig {
    // Sixteen bits hold the whole range of ports, up to 65535. A port that nothing has filled in
    // reads 0.
    std::uint16_t port = 0;
    std::uint16_t socks_port = 0;
    std::uint16_t redir_port = 0;
    std::uint16_t tproxy_port = 0;
    std::uint16_t mixed_port = 0;
    TunConfig tun;
    TuicServer tuic_server;
    Text ss_config;
    Text vmess_config;
    // These four may hold no list at all, which differs from a list without entries. Check for one
    // before going through it.
    std::optional<std::vector<Text>> authentication;
    std::optional<std::vector<Text>> skip_auth_prefixes;
    std::optional<std::vector<Text>> lan_allowed_ips;
    std::optional<std::vector<Text>> lan_disallowed_ips;
    bool allow_lan = false;
    Text bind_address;
    bool inbound_tfo = false;
    bool inbound_mptcp = false;
    // The empty braces keep a fresh object from holding an indeterminate mode. The other two
    // enumerations here name their start values.
    CoreMode mode{};
    bool unified_delay = false;
    LogLevel log_level = LogLevel::INFO;
    bool ipv6 = false;
    Text interface_name;
    // The four std::int64_t members are the same four whose rows below carry machine_word(). Keep
    // type and mark together when one is added or changed.
    std::int64_t routing_mark = 0;
    GeoXUrl geox_url;
    bool geo_auto_update = false;
    std::int64_t geo_update_interval = 0;
    bool geodata_mode = false;
    Text geodata_loader;
    Text geosite_matcher;
    bool tcp_concurrent = false;
    FindProcessMode find_process_mode = FindProcessMode::Off;
    bool sniffing = false;
    Text global_ua;
    bool etag_support = false;
    std::int64_t keep_alive_interval = 0;
    std::int64_t keep_alive_idle = 0;
    bool disable_keep_alive = false;
    // Has no key of its own: `other_keys` registers it in the last row, apart from the named
    // members.
    Mapping extra_keys;

    static constexpr auto rules = from_kebab_case;
    // Follows the order of the declarations. A new member needs its row here too, as nothing else
    // in the struct ties it to JSON.
    static constexpr auto fields = std::array{
        field<&BaseConfig::port>(),
        field<&BaseConfig::socks_port>(),
        field<&BaseConfig::redir_port>(),
        field<&BaseConfig::tproxy_port>(),
        field<&BaseConfig::mixed_port>(),
        field<&BaseConfig::tun>(),
        field<&BaseConfig::tuic_server>(),
        field<&BaseConfig::ss_config>(),
        field<&BaseConfig::vmess_config>(),
        field<&BaseConfig::authentication>(),
        field<&BaseConfig::skip_auth_prefixes>(),
        field<&BaseConfig::lan_allowed_ips>(),
        field<&BaseConfig::lan_disallowed_ips>(),
        field<&BaseConfig::allow_lan>(),
        field<&BaseConfig::bind_address>(),
        field<&BaseConfig::inbound_tfo>(),
        field<&BaseConfig::inbound_mptcp>(),
        field<&BaseConfig::mode>(),
        field<&BaseConfig::unified_delay>(),
        field<&BaseConfig::log_level>(),
        field<&BaseConfig::ipv6>(),
        field<&BaseConfig::interface_name>(),
        field<&BaseConfig::routing_mark>().machine_word(),
        field<&BaseConfig::geox_url>(),
        field<&BaseConfig::geo_auto_update>(),
        field<&BaseConfig::geo_update_interval>().machine_word(),
        field<&BaseConfig::geodata_mode>(),
        field<&BaseConfig::geodata_loader>(),
        field<&BaseConfig::geosite_matcher>(),
        field<&BaseConfig::tcp_concurrent>(),
        field<&BaseConfig::find_process_mode>(),
        field<&BaseConfig::sniffing>(),
        field<&BaseConfig::global_ua>(),
        field<&BaseConfig::etag_support>(),
        field<&BaseConfig::keep_alive_interval>().machine_word(),
        field<&BaseConfig::keep_alive_idle>().machine_word(),
        field<&BaseConfig::disable_keep_alive>(),
        other_keys<&BaseConfig::extra_keys>(),
    };
};

}  // namespace tolmo::corelink
