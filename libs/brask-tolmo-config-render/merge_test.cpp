/*
 * Merges a document into a configuration for each row of a table and compares what comes out,
 * since the place and kind of a value decide whether it replaces the old one or is merged into it.
 */
#include "brask-tolmo-config-render/merge.h"

#include "tests/support/yaml_cases.h"

namespace tolmo {
namespace {

struct MergeCase {
    std::string_view name;
    std::string_view before, document, after;
};

// At the top level, keys become small and the number 1 is dropped, while "IPv6" and the number 4
// further down stay. "Proxies" and "proxies" meet in one key, where the later list, [d], counts.
TEST(Merge, FollowsTheKindOfEachValue) {
    for (auto const& [name, before, document, after] : std::initializer_list<MergeCase>{
             {"keys in small letters", "{proxies: [a], b: 1}", "{Proxies: [c], 1: x, New: 2, proxies: [d]}",
              "{proxies: [d], b: 1, new: 2}"},
             {"hosts whole", "{hosts: {a: 1, b: 2}}", "{hosts: {c: 3}}", "{hosts: {c: 3}}"},
             {"dns by key", "{dns: {enable: true, nameserver: [x], fallback: {y: 1}}}",
              "{dns: {nameserver: [z], fallback: {v: 2}, IPv6: false}}",
              "{dns: {enable: true, nameserver: [z], fallback: {v: 2}, IPv6: false}}"},
             {"dns over null", "{dns: ~}", "{dns: {a: 1}}", "{dns: {a: 1}}"},
             {"others at every depth", "{tun: {stack: system, dns-hijack: [a], x: {y: 1, z: 2}}}",
              "{tun: {stack: gvisor, x: {y: 3, 4: 5}}}",
              "{tun: {stack: gvisor, dns-hijack: [a], x: {y: 3, z: 2, 4: 5}}}"},
             {"a scalar over a mapping", "{tun: {a: 1}, b: 2}", "{tun: off}", "{tun: off, b: 2}"}}) {
        auto config = from_yaml(before);
        merge_into_config(config, from_yaml(document));
        EXPECT_EQ(write_yaml(config), same_yaml(after)) << name;
    }
}

}  // namespace
}  // namespace tolmo
