/*
 * Checks the guard on small YAML configurations: what it reports after a document has altered
 * them, and what restoring makes of them. The expected texts also spell out the key order that
 * removals and additions leave behind.
 */
#include "brask-tolmo-config-render/guard.h"

#include <gmock/gmock.h>

#include "tests/support/yaml_cases.h"

namespace tolmo {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct GuardCase {
    std::string_view name;
    std::string_view written;  // what the user's document leaves behind
    std::vector<std::string> discarded;
    std::string_view restored;
};

TEST(Guard, NamesAndUndoesWhatWasWrittenOverTheSettings) {
    auto const config = from_yaml("{mode: rule, secret: s, tun: {enable: true, stack: system, x: 1}, a: 1}");
    // This gives "enable" and "stack", since "mtu" is null. So "a" and "tun.x" are unguarded: they
    // may change or vanish unreported, and stay as the document left them.
    auto const tun_keys = present_tun_keys(from_yaml("{tun: {stack: gvisor, mtu: null}}"));
    auto const guard = take_guarded_keys(config, tun_keys, {});
    // In "added", removing "port" moves the last entry, "c", to the front. In "removed", the names
    // follow the order of guarded_keys, so "secret" comes before "mode", and the restored keys are
    // appended in that order.
    for (auto const& [name, written, discarded, restored] : std::vector<GuardCase>{
             {"nothing",
              "{mode: rule, secret: s, tun: {stack: system, enable: true, x: 1}, a: 1}",
              {},
              "{mode: rule, secret: s, tun: {stack: system, enable: true, x: 1}, a: 1}"},
             {"changed",
              "{mode: global, secret: s, tun: {enable: true, stack: mixed, x: 2}}",
              {"mode", "tun.stack"},
              "{mode: rule, secret: s, tun: {enable: true, stack: system, x: 2}}"},
             {"added",
              "{port: 1, b: 2, mode: rule, secret: s, tun: {enable: true, stack: system}, c: 3}",
              {"port"},
              "{c: 3, b: 2, mode: rule, secret: s, tun: {enable: true, stack: system}}"},
             {"removed",
              "{a: 1, tun: off}",
              {"secret", "mode", "tun.enable", "tun.stack"},
              "{a: 1, tun: {enable: true, stack: system}, secret: s, mode: rule}"}}) {
        auto changed = from_yaml(written);
        // The guard's own values serve as the earlier snapshot, as if the document were applied
        // right after the guard was taken.
        EXPECT_EQ(collect_discarded_keys(guard, guard.own, snapshot_guarded_keys(guard, changed)), discarded)
            << name;
        restore_guarded_keys(guard, changed);
        EXPECT_EQ(write_yaml(changed), same_yaml(restored)) << name;
    }
}

TEST(Guard, ReportsOnlyTheStepThatWrote) {
    auto const own = from_yaml("{mode: rule}"), foreign = from_yaml("{mode: direct}");
    auto guard = take_guarded_keys(own, {}, {});
    // A change counts only between the two snapshots given: comparing the second with itself
    // reports nothing, although "mode" still differs from the settings.
    auto first = snapshot_guarded_keys(guard, own), second = snapshot_guarded_keys(guard, foreign);
    EXPECT_THAT(collect_discarded_keys(guard, first, second), ElementsAre("mode"));
    EXPECT_THAT(collect_discarded_keys(guard, second, second), IsEmpty());
    EXPECT_THAT(collect_discarded_keys(guard, second, first), IsEmpty()) << "it put the settings' value back";
}

TEST(Guard, CoversDnsAndHostsOnlyWhenTheyWereOverridden) {
    auto const config = from_yaml("{dns: {enable: true, 5: a}, hosts: {a: b}}");
    auto const changed = from_yaml("{dns: {enable: false, ipv6: true}}");
    auto without = take_guarded_keys(config, {}, {});
    EXPECT_THAT(collect_discarded_keys(without, without.own, snapshot_guarded_keys(without, changed)),
                IsEmpty());

    // The key 5 has no text, so it is reported as just "dns."; restoring still works, as it uses
    // the key itself. "dns.ipv6" was not in the override and stays.
    auto with = take_guarded_keys(config, {}, {.dns = *config["dns"].mapping(), .hosts = config["hosts"]});
    EXPECT_THAT(collect_discarded_keys(with, with.own, snapshot_guarded_keys(with, changed)),
                ElementsAre("dns.enable", "dns.", "hosts"));
    auto restored = changed;
    restore_guarded_keys(with, restored);
    EXPECT_EQ(write_yaml(restored), same_yaml("{dns: {enable: true, ipv6: true, 5: a}, hosts: {a: b}}"));
}

}  // namespace
}  // namespace tolmo
