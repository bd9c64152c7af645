/*
 * Checks how keys are lowercased, respelled and sorted, and how sections are opened for editing.
 * Each case has a name, a config and the config expected after the function at the end of the call
 * has changed it in place.
 */
#include "brask-tolmo-config-render/config_keys.h"

#include "tests/support/yaml_cases.h"

namespace tolmo {
namespace {

TEST(ConfigKeys, AreLowerCased) {
    // In the second case DNS, dns and Dns share the place of the first and the value of dns, while
    // Rules gives way to the earlier rules. É stays, as only ASCII letters are lowered, and the
    // key 5 goes because it isn't a text.
    expect_yaml({{"the later value wins, in the earlier place", "{Mode: rule, a: 1, mode: global}",
                  "{mode: global, a: 1}"},
                 {"the one in lower case wins", "{rules: [a], DNS: 1, dns: 2, Dns: 3, Rules: [b]}",
                  "{rules: [a], dns: 2}"},
                 {"keys below stay", "{DNS: {IPv6: true}}", "{dns: {IPv6: true}}"},
                 {"tags go, other keys too", "{!x Port: 1, 5: a, É: 2}", "{port: 1, É: 2}"}},
                [](Mapping& config) { lowercase_config_keys(config); });
}

TEST(ConfigKeys, OfItemsAreSpelledAsTheProgramLooksForThem) {
    // Keys that the program doesn't look for, such as alterId and WS-Opts, keep their spelling.
    // Tags on a list or an item stay, but a tag on a known key goes, as with url.
    expect_yaml(
        {{"nodes", "{proxies: [{Name: a, State_Dir: b, alterId: 1, WS-Opts: 2}]}",
          "{proxies: [{name: a, state-dir: b, alterId: 1, WS-Opts: 2}]}"},
         {"letters that Unicode takes for others", "{proxies: [{\u017Ftate-dir: a, private-\u212Aey: b}]}",
          "{proxies: [{state-dir: a, private-key: b}]}"},
         {"groups, which have no underscores", "{proxy-groups: !t [!t {USE: [a], include_all: true}]}",
          "{proxy-groups: !t [!t {use: [a], include_all: true}]}"},
         {"the usual spelling counts", "{rule-providers: {a: {PATH: b, Path: c, path: d, !t url: e}}}",
          "{rule-providers: {a: {path: d, url: e}}}"},
         {"nodes of a provider",
          "{proxy-providers: {a: {Payload: [{Type: b}], Override: {UDP: false}, Health-Check: {Interval: "
          "1}}}}",
          "{proxy-providers: {a: {payload: [{type: b}], override: {udp: false}, health-check: {interval: "
          "1}}}}"}},
        [](Mapping& config) { spell_item_keys(config); });
}

TEST(ConfigKeys, AreSorted) {
    // Keys in neither list, here hosts, keep their place in the middle. In the last case 7 and the
    // tagged mode are dropped.
    expect_yaml({{"listeners first, lists last",
                  "{rules: [], dns: {}, mixed-port: 1, tun: {}, proxies: [], mode: rule, hosts: {}}",
                  "{mode: rule, mixed-port: 1, dns: {}, tun: {}, hosts: {}, proxies: [], rules: []}"},
                 {"nothing to sort", "{}", "{}"},
                 {"other spellings are ordinary keys", "{rules: [], Mode: x, 7: y, !t mode: z}",
                  "{Mode: x, rules: []}"}},
                [](Mapping& config) { sort_config_keys(config); });
}

TEST(ConfigKeys, SectionsCanBeEdited) {
    // Setting x through the returned reference shows that it refers into the config and not to a
    // copy.
    expect_yaml({{"as it is", "{a: 1, tun: {b: 2}, c: 3}", "{a: 1, tun: {b: 2, x: 1}, c: 3}"},
                 {"missing", "{a: 1}", "{a: 1, tun: {x: 1}}"},
                 {"something else", "{tun: on, a: 1}", "{tun: {x: 1}, a: 1}"},
                 {"tagged", "{tun: !t {b: 2}, a: 1}", "{tun: {b: 2, x: 1}, a: 1}"}},
                [](Mapping& config) { edit_section(config, "tun").set("x", 1); });
}

}  // namespace
}  // namespace tolmo
