/*
 * Applies edit lists to small configs and compares the whole result, including the order of keys.
 * The first tests edit rules, where only the list itself changes. The later ones edit proxies,
 * where the groups have to follow: removed nodes leave them, new ones are offered by the first
 * select group, and no group may get a node that is dialled through it.
 */
#include "brask-tolmo-config-render/edit_lists.h"

#include "tests/support/yaml_cases.h"

namespace tolmo {
namespace {

TEST(EditLists, MoveTheirKeyEvenWhenEmpty) {
    // Removing a key moves the last entry into its place, so c comes before b once rules has been
    // taken out and set again at the end. A value that isn't a list gives way to an empty one.
    expect_yaml({{"there", "{rules: [a], b: 1, c: 2}", "{c: 2, b: 1, rules: [a]}"},
                 {"missing", "{b: 1}", "{b: 1, rules: []}"},
                 {"no list", "{rules: off}", "{rules: []}"}},
                [](Mapping& config) { apply_seq_map(config, {}, "rules"); });
}

TEST(EditLists, ChangeRules) {
    // Both the text and the mapping named old go, but `!t old` stays, as a tagged value has no
    // name. Repeated entries are kept: x is there twice and is appended once more.
    expect_yaml(
        {{"in order", "{rules: [x, old, {name: old}, !t old, y, x]}", "{rules: [p, x, !t old, y, x, q, x]}"}},
        [](Mapping& config) {
            // Removal comes before the additions, so an added entry with a removed name would
            // stay.
            apply_seq_map(config, {.prepend = {"p"}, .append = {"q", "x"}, .remove = {"old"}}, "rules");
        });
}

// Browsers and programs ask for these names in the form that DNS uses.
TEST(EditLists, GiveDomainsInAddedRulesTheFormOfDns) {
    // Only the payload is rewritten. In the first rule the same text is also the target, which has
    // to stay, since it names a group; in the second the spaces and the lowercase type stay.
    SeqMap edits{.prepend = {"DOMAIN-SUFFIX,рф,рф", " domain , ПРИМЕР.рф , Main,x"},
                 .append = {"DOMAIN,straße.de,Main", "DOMAIN,TWİTTER.COM,Main"}};
    // The profile's own rule has the same kind of domain but isn't converted, because only the
    // inserted entries are visited.
    expect_yaml({{"and leave the profile's own as they are", "{rules: ['DOMAIN,рф,Main']}",
                  "{rules: ['DOMAIN-SUFFIX,xn--p1ai,рф', ' domain , xn--e1afmkfd.xn--p1ai , Main,x', "
                  "'DOMAIN,рф,Main', 'DOMAIN,xn--strae-oqa.de,Main', 'DOMAIN,twitter.com,Main']}"}},
                [&](Mapping& config) { apply_seq_map(config, edits, "rules"); });

    // The last ones would have another comma, no name at all, or what no domain can hold.
    edits = {.prepend = {"рф", "DOMAIN", "DOMAIN,A.example,рф", "DOMAIN-KEYWORD,рф,Main",
                         "AND,((DOMAIN,рф)),Main", "DOMAIN,a.com，b.com,Main", "DOMAIN,\u200B,Main",
                         "DOMAIN,при мер,Main"}};
    // The first ones have no payload, one that is ASCII already and so keeps its capital A, or a
    // type other than DOMAIN and DOMAIN-SUFFIX.
    expect_yaml(
        {{"as well as all other texts", "{}",
          "{rules: [рф, DOMAIN, 'DOMAIN,A.example,рф', 'DOMAIN-KEYWORD,рф,Main', 'AND,((DOMAIN,рф)),Main', "
          "'DOMAIN,a.com，b.com,Main', 'DOMAIN,\u200B,Main', 'DOMAIN,при мер,Main']}"}},
        [&](Mapping& config) { apply_seq_map(config, edits, "rules"); });
}

TEST(EditLists, KeepGroupsInStepWithProxies) {
    // The text "b" is its own name. The node a is added twice: the list of proxies holds both, but
    // a group offers it once.
    SeqMap const edits{.prepend = {from_yaml("{name: a}")}, .append = {"b", "a"}, .remove = {"old"}};
    // In group one, a and b go to the front, so its old b and the second x are dropped as repeats,
    // while both 5s stay because only texts are compared. Group two is a selector as well, but the
    // first has taken the offer. The groups that aren't for selecting and lose their first member,
    // old, keep it as `default-selected`.
    expect_yaml({{"the first group to select from gets the new ones",
                  "{proxies: [{name: old}, old, {name: x}], proxy-groups: ["
                  "{name: auto, proxies: [old, x], type: url-test},"
                  "{name: one, proxies: [x, b, old, x, 5, 5], type: Select},"
                  "{name: two, type: selector, proxies: [old]}]}",
                  "{proxies: [{name: a}, {name: x}, b, a], proxy-groups: ["
                  "{name: auto, type: url-test, proxies: [x], default-selected: old},"
                  "{name: one, type: Select, proxies: [a, b, x, 5, 5]},"
                  "{name: two, type: selector, proxies: []}]}"},
                 {"a group that connected directly, or does now",
                  "{proxy-groups: [{type: select, proxies: [DIRECT]}, {proxies: [old, DIRECT]}]}",
                  "{proxies: [{name: a}, b, a], proxy-groups: [{type: select, proxies: [a, b, DIRECT]}, "
                  "{proxies: [DIRECT], default-selected: old}]}"},
                 {"without members of its own", "{proxy-groups: [text, {type: select}]}",
                  "{proxies: [{name: a}, b, a], proxy-groups: [text, {type: select, proxies: [a, b]}]}"},
                 {"odd members", "{proxy-groups: [{proxies: old, type: x}]}",
                  "{proxies: [{name: a}, b, a], proxy-groups: [{type: x, proxies: old}]}"},
                 {"odd groups", "{proxy-groups: off, z: 1}",
                  "{proxies: [{name: a}, b, a], z: 1, proxy-groups: off}"}},
                [&](Mapping& config) { apply_seq_map(config, edits, "proxies"); });

    // Without a type, n counts as a node that doesn't connect directly, so it goes in front and d
    // to the end.
    SeqMap const direct{.append = {"n", from_yaml("{name: d, type: direct}")}};
    // A group with include-all would get d by itself, so d is kept out by a filter and not listed
    // at the end either. The node n needs no filter.
    expect_yaml(
        {{"one that connects directly is offered at the end",
          "{proxy-groups: [{type: select, proxies: [x]}]}",
          "{proxies: [n, {name: d, type: direct}], proxy-groups: [{type: select, "
          "proxies: [n, x, d]}]}"},
         {"and not by groups of all nodes, in which it would be the fastest",
          "{proxy-groups: [{include-all: true, type: select, proxies: [x]}, {include-all: true, filter: a}]}",
          "{proxies: [n, {name: d, type: direct}], proxy-groups: ["
          "{include-all: true, type: select, exclude-filter: ^d$, proxies: [n, x]},"
          "{include-all: true, filter: a, exclude-filter: ^d$}]}"}},
        [&](Mapping& config) { apply_seq_map(config, direct, "proxies"); });

    // The plus sign has a meaning in regular expressions, so the filter has to escape it.
    SeqMap const relayed{.append = {from_yaml("{name: 'l+', dialer-proxy: Rest}")}};
    // In the first case the way goes from Rest to Main and on to All and US, so none of the four
    // may get the node. Main still uses up the offer, and Side, which is off the way, needs no
    // filter. In the second, Rest holds every node, also r, which is dialled through Auto; so Auto
    // is on the way though Rest doesn't name it. Its own filter HK isn't taken into account. In
    // the third, Main only leads to Rest and isn't on the way itself, so it can offer the node.
    expect_yaml(
        {{"none that its way may lead through",
          "{proxies: [x], proxy-groups: [{name: Main, type: select, proxies: [x, All, US]},"
          "{name: Rest, proxies: [Main]}, {name: All, include-all: true, exclude-filter: y},"
          "{name: US, type: select, include-all: true, filter: US}, {name: Side, type: url-test, "
          "include-all: true}]}",
          "{proxies: [x, {name: 'l+', dialer-proxy: Rest}], proxy-groups: ["
          "{name: Main, type: select, proxies: [x, All, US]}, {name: Rest, proxies: [Main]},"
          "{name: All, include-all: true, exclude-filter: 'y`^l\\+$'},"
          "{name: US, type: select, include-all: true, filter: US, exclude-filter: '^l\\+$'},"
          "{name: Side, type: url-test, include-all: true}]}"},
         {"nor through a node in a group of all",
          "{proxies: [{name: r, dialer-proxy: Auto}], proxy-groups: [{name: Rest, include-all: true},"
          "{name: Auto, include-all: true, filter: HK}]}",
          "{proxies: [{name: r, dialer-proxy: Auto}, {name: 'l+', dialer-proxy: Rest}], proxy-groups: ["
          "{name: Rest, include-all: true, exclude-filter: '^l\\+$'},"
          "{name: Auto, include-all: true, filter: HK, exclude-filter: '^l\\+$'}]}"},
         {"another group",
          "{proxy-groups: [{name: Main, type: select, proxies: [Rest]}, {name: Rest, proxies: [x]}]}",
          "{proxies: [{name: 'l+', dialer-proxy: Rest}], proxy-groups: ["
          "{name: Main, type: select, proxies: ['l+', Rest]}, {name: Rest, proxies: "
          "[x]}]}"}},
        [&](Mapping& config) { apply_seq_map(config, relayed, "proxies"); });

    // The way of a is Main and Auto, that of b only Auto.
    SeqMap const two_relayed{
        .prepend = {from_yaml("{name: a, dialer-proxy: Main}"), from_yaml("{name: b, dialer-proxy: Auto}")}};
    // So Main offers b but not a, and Auto leaves out both, with a backtick between the two
    // patterns.
    expect_yaml(
        {{"one that has a way is offered beside one that has none",
          "{proxy-groups: [{name: Main, type: select, proxies: [Auto]}, {name: Auto, include-all: true}]}",
          "{proxies: [{name: a, dialer-proxy: Main}, {name: b, dialer-proxy: Auto}], proxy-groups: ["
          "{name: Main, type: select, proxies: [b, Auto]},"
          "{name: Auto, include-all: true, exclude-filter: '^a$`^b$'}]}"}},
        [&](Mapping& config) { apply_seq_map(config, two_relayed, "proxies"); });
}

}  // namespace
}  // namespace tolmo
