// The settings of the core's TUIC listener.
#pragma once

#include "corelink/keys.h"

namespace tolmo::corelink {

// Has no member for other keys, unlike TuicServer, so a key that isn't listed here doesn't get to
// the page.
struct BrutalOption {
    bool enabled = false;
    std::optional<Text> up;
    std::optional<Text> down;

    static constexpr auto rules = from_kebab_case_omitting;
    static constexpr auto fields = std::array{
        field<&BrutalOption::enabled>(),
        field<&BrutalOption::up>(),
        field<&BrutalOption::down>(),
    };
};

struct MuxOption {
    std::optional<bool> padding;
    std::optional<BrutalOption> brutal;

    static constexpr auto rules = from_kebab_case_omitting;
    // The order matters for reading too: an array is taken by position, so [true] sets padding and
    // leaves brutal absent.
    static constexpr auto fields = std::array{field<&MuxOption::padding>(), field<&MuxOption::brutal>()};
};

// The members that aren't optional reach the page even if the core leaves them out: "{}" gives
// enable, listen, certificate, privateKey and echKey with their defaults.
struct TuicServer {
    bool enable = false;
    Text listen;
    std::optional<std::vector<Text>> token;
    // By user name. If a name comes twice, the later value stays: {"a":"x","a":"y"} gives
    // {"a":"y"}.
    std::optional<std::map<Text, Text>> users;
    std::optional<Text> client_auth_type;
    std::optional<Text> client_auth_cert;
    Text certificate;
    Text private_key;
    Text ech_key;
    std::optional<Text> congestion_controller;
    // Signed, so that a negative number such as -5 is passed on and doesn't make the whole reply
    // unreadable.
    std::optional<std::int64_t> max_idle_time;
    std::optional<std::int64_t> authentication_timeout;
    std::optional<std::vector<Text>> alpn;
    std::optional<std::int64_t> max_udp_relay_packet_size;
    std::optional<std::int64_t> max_datagram_frame_size;
    std::optional<std::int64_t> cwnd;
    std::optional<Text> bbr_profile;
    std::optional<MuxOption> mux_option;
    // Takes camel-case keys as well: "privateKey" in a reply isn't "private-key", so it lands here
    // and private_key stays empty.
    Mapping extra_keys;

    // Keys are read as "max-idle-time" and written as "maxIdleTime"; optional members without a
    // value are left out.
    static constexpr auto rules = from_kebab_case_omitting;
    // The page gets the keys in this order, the unknown ones last. The single 64-bit integers are
    // marked machine_word().
    static constexpr auto fields = std::array{
        field<&TuicServer::enable>(),
        field<&TuicServer::listen>(),
        field<&TuicServer::token>(),
        field<&TuicServer::users>(),
        field<&TuicServer::client_auth_type>(),
        field<&TuicServer::client_auth_cert>(),
        field<&TuicServer::certificate>(),
        field<&TuicServer::private_key>(),
        field<&TuicServer::ech_key>(),
        field<&TuicServer::congestion_controller>(),
        field<&TuicServer::max_idle_time>().machine_word(),
        field<&TuicServer::authentication_timeout>().machine_word(),
        field<&TuicServer::alpn>(),
        field<&TuicServer::max_udp_relay_packet_size>().machine_word(),
        field<&TuicServer::max_datagram_frame_size>().machine_word(),
        field<&TuicServer::cwnd>().machine_word(),
        field<&TuicServer::bbr_profile>(),
        field<&TuicServer::mux_option>(),
        other_keys<&TuicServer::extra_keys>(),
    };
};

}  // namespace tolmo::corelink
