// The core's base configuration: what the user sets for the core whatever profile it runs, such as its
// ports, kept in "config.yaml". The core's keys stay as they are, known or not.
//
//     auto base = IBraskTemp::defaults();
//     base.patch_config({{"mixed-port", 7910}});
//     base.mixed_port();                             // 7910
#pragma once

#include "data/lenient_yaml.h"

namespace tolmo {

// Some keys say which other machines may use the core. If one of them is lost, none may.
void close_lan_if_unlimited(Mapping& config, std::vector<LostValue> const& lost);

struct IBraskTemp {
    Mapping config;

    // The control secret in it is drawn at random once for each run of the program.
    static IBraskTemp defaults();

    // Takes out what neither the core nor `complete` can read in the place of a default: the core would refuse the
    // whole configuration for it.
    std::vector<LostValue> remove_unusable_values();
    // Only what the program itself sets, without the keys that a user has added by hand.
    Mapping known_values() const;
    // Adds the defaults that are missing and brings booleans, the mode, ports and control addresses into their normal
    // form.
    void complete();
    // Each key of the patch replaces the whole value under that key or adds it.
    void patch_config(Mapping const& patch);
    // Replaces all that opens the core's interface, or says who may use it, by what `other` says of that.
    void take_controller_keys(IBraskTemp const& other);
    std::optional<Text> get_mode() const;
    std::uint16_t mixed_port() const;
};

// A port as users write it: a whole number, or a text of digits. Nothing for anything else; 0 is a port
// here.
std::optional<std::uint16_t> parse_port(Value const& value);

// The socket on which the program reaches a core that it runs itself.
std::string get_controller_pipe_path();

// How to reach the core, for the page.
struct BraskInfo {
    std::uint16_t mixed_port;
    std::uint16_t socks_port;
    std::uint16_t port;
    std::string server;
    std::optional<std::string> secret;

    static BraskInfo from_config(Mapping const& config);

    static constexpr auto fields = std::array{
        field<&BraskInfo::mixed_port>("mixed_port").doc(" brask core port"),
        field<&BraskInfo::socks_port>("socks_port"),
        field<&BraskInfo::port>("port"),
        field<&BraskInfo::server>("server").doc(" same as `external-controller`"),
        field<&BraskInfo::secret>("secret").doc(" brask secret"),
    };
};

}  // namespace tolmo
