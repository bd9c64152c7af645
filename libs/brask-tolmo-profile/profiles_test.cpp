/*
 * Feeds small YAML and JSON texts to the profile list and checks the list, the current uid and the
 * written form afterwards. The cases centre on the links between items: which companions go with a
 * deleted profile, what a patch replaces or leaves, and which uids count as part of the running
 * configuration.
 */
#include "brask-tolmo-profile/profiles.h"

#include <gmock/gmock.h>

namespace tolmo {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

IProfiles read(std::string_view yaml) { return read_yaml<IProfiles>(yaml).take(); }

// Needs a list in which every item has a uid. A space follows each, so the expected strings end in
// one.
std::string uids(IProfiles const& profiles) {
    std::string all;
    for (auto const& item : *profiles.items) all += item.uid->str() + " ";
    return all;
}

// The text has to be exactly what the writer produces: absent fields appear as null unless they
// are marked omitted(), and the quotes keep '5' a string. The total is the largest 64-bit unsigned
// value, which must survive without loss.
TEST(Profiles, KeepTheirFormInTheFile) {
    auto const text = R"(current: R1
items:
- uid: R1
  type: remote
  name: '5'
  file: R1.yaml
  url: https://example.com/sub
  selected:
  - name: 🚀 节点选择
    now: null
  extra:
    upload: 1
    download: 2
    total: 18446744073709551615
    expire: 0
  updated: null
  option:
    update_interval: 60
    merge: m1
    script: null
    rules: r1
    proxies: null
    groups: null
- uid: m1
  type: merge
  name: null
  file: null
  updated: 5
)";
    auto profiles = read_yaml<IProfiles>(text);
    ASSERT_TRUE(profiles) << profiles.failure().full();
    // This field is marked in_memory(), so the text written next must not contain it.
    profiles->items->at(1).file_data = "only in memory";
    EXPECT_EQ(write_yaml(*profiles).take(), text);
    EXPECT_EQ(profiles->get_item("m1").take()->updated, 5u);
    EXPECT_EQ(profiles->get_item("gone").failure().message(), "failed to get the profile item \"uid:gone\"");
    // A document with nothing but a comment reads as an empty list of profiles.
    EXPECT_EQ(write_yaml(read_yaml<IProfiles>("# Profiles Config for Nimbro\n").take()).take(),
              "current: null\nitems: null\n");
    // PrfExtra doesn't declare its fields as defaulted, so one with only some of them is refused.
    EXPECT_FALSE(read_yaml<IProfiles>("items: [{extra: {upload: 1}}]"));
}

TEST(Profiles, AreDeletedWithWhatBelongsToThemAlone) {
    // Each companion of R1 is a case of its own: Merge is shared by all, s1 is used by L1 too, r1
    // and g1 belong to R1 alone, and "gone" has no item. g1 goes, but its file is also L1's and so
    // isn't listed for removal.
    auto profiles = read(R"(
current: R1
items:
- {uid: R1, type: remote, file: R1.yaml, option: {merge: Merge, script: s1, rules: r1, proxies: gone, groups: g1}}
- {uid: Merge, type: merge, file: Merge.yaml}
- {uid: s1, type: script, file: s1.js}
- {uid: r1, type: rules, file: r1.yaml}
- {uid: g1, type: groups, file: L1.yaml}
- {uid: L1, type: local, file: L1.yaml, option: {script: s1}}
)");
    EXPECT_EQ(profiles.delete_item("R2").failure().message(), "failed to get the profile item \"uid:R2\"");
    auto deletion = profiles.delete_item("R1").take();
    EXPECT_EQ(uids(profiles), "Merge s1 L1 ");
    EXPECT_THAT(deletion.files, ElementsAre("R1.yaml", "r1.yaml"));
    EXPECT_TRUE(deletion.was_current);
    EXPECT_EQ(profiles.current, "L1");

    // Being shared protects an item only as a companion; asked for directly, it is deleted. L1 is
    // current and stays so.
    EXPECT_FALSE(profiles.delete_item("Merge").take().was_current);
    // Nobody else uses s1 any more, so it goes too, and no profile is left to become current.
    EXPECT_THAT(profiles.delete_item("L1").take().files, ElementsAre("L1.yaml", "s1.js"));
    EXPECT_FALSE(profiles.current);
    EXPECT_THAT(*profiles.items, IsEmpty());
}

TEST(Profiles, AreMovedToThePlaceOfAnother) {
    struct Case {
        std::string_view active, over, order;
    };
    // Towards the end, towards the front, onto itself, and with either uid unknown. An empty order
    // stands for a refused move that leaves the list as it was.
    for (auto [active, over, order] : std::initializer_list<Case>{{"A", "C", "B C A D "},
                                                                  {"D", "B", "A D B C "},
                                                                  {"B", "B", "A B C D "},
                                                                  {"B", "E", ""},
                                                                  {"E", "B", ""}}) {
        auto profiles = read("items: [{uid: A}, {uid: B}, {uid: C}, {uid: D}]");
        EXPECT_EQ(profiles.reorder(active, over), !order.empty());
        EXPECT_EQ(uids(profiles), order.empty() ? "A B C D " : order);
    }
    EXPECT_FALSE(IProfiles().reorder("A", "B"));
}

TEST(Profiles, TakeOverWhatAPatchHas) {
    // The patch's uid and home aren't among the fields of ProfilePatch and change nothing, and a
    // null desc keeps "b". The option is replaced as a whole: user_agent "x" disappears, whereas
    // merge_options below keeps what the overlay lacks.
    auto profiles = read("items: [{uid: R1, name: a, desc: b, home: h, option: {merge: m, user_agent: x}}]");
    auto patch = read_json<ProfilePatch>(
        R"({"uid": "R2", "home": "x", "name": "new", "desc": null, "option": {"merge": "m2"}})");
    EXPECT_TRUE(profiles.patch_item("R1", *patch));
    EXPECT_EQ(write_yaml(profiles).take(), write_yaml(read(R"(
items: [{uid: R1, name: new, desc: b, home: h, option: {merge: m2}}]
)"))
                                               .take());
    EXPECT_EQ(profiles.patch_item("R2", *patch).failure().message(),
              "failed to find the profile item \"uid:R2\"");
    EXPECT_FALSE(read_json<ProfilePatch>(R"({"updated": -1})"));

    profiles = read("items: [{uid: R1, url: 'http://a', needs_core_agent: true}]");
    // The order matters, as both rounds patch the same item: the equal url must keep the flag
    // before the different one clears it.
    for (auto const& [url, needs_core_agent] : {std::pair("http://a", true), std::pair("http://b", false)}) {
        // The inner braces initialise the PrfItem that ProfilePatch derives from.
        EXPECT_TRUE(profiles.patch_item("R1", {{.url = url}}));
        EXPECT_EQ(profiles.items->front().needs_core_agent.value_or(false), needs_core_agent);
    }

    PrfOption base{.user_agent = "U", .update_interval = 60},
        overlay{.with_proxy = true, .update_interval = 30};
    EXPECT_EQ(write_json(*merge_options(base, overlay)),
              write_json(PrfOption{.user_agent = "U", .with_proxy = true, .update_interval = 30}));
    EXPECT_EQ(merge_options(base, {})->user_agent, "U");
    EXPECT_FALSE(merge_options({}, {}));
}

TEST(Profiles, KnowWhatTheCoreRunsWith) {
    IProfiles profiles;
    // A merge item comes first to show that it doesn't become current; L1, the first real profile,
    // does.
    profiles.push_item({.uid = "m1", .itype = "merge"});
    EXPECT_FALSE(profiles.current);
    profiles.push_item({.uid = "L1", .itype = "local", .name = "mine", .option = PrfOption{.merge = "m1"}});
    profiles.push_item({.uid = "L2", .itype = "local", .name = "other"});
    EXPECT_EQ(profiles.current, "L1");
    // "Groups" counts because L1 names no groups of its own, and "Merge" counts although L1 names
    // m1.
    for (auto uid : {"L1", "m1", "Merge", "Script", "Groups"})
        EXPECT_TRUE(profiles.is_current_or_companion(uid)) << uid;
    for (auto uid : {"L2", "s1"}) EXPECT_FALSE(profiles.is_current_or_companion(uid)) << uid;

    // An unknown uid leaves L1 current.
    profiles.set_current("gone");
    EXPECT_EQ(profiles.current_item()->name, "mine");
    profiles.set_current("L2");
    auto entries = profiles.profile_menu_entries();
    // Three items, but m1 has no name and gets no entry.
    ASSERT_EQ(entries.size(), 2u);
    EXPECT_FALSE(entries[0].is_current);
    EXPECT_TRUE(entries[1].is_current);
}

TEST(Profiles, FilesLieInTheirFolder) {
    // Leading dots and spaces are allowed as long as the name is one component. "C:" and "c:x" are
    // refused on every system, not just on Windows.
    for (auto good : {"R1.yaml", "..a", "节点.js", "a b"})
        EXPECT_TRUE(validate_profile_file_name(good)) << good;
    for (auto bad : {"", ".", "..", "C:", "c:x", "../a", "a/b", "a\\b", "/a"})
        EXPECT_FALSE(validate_profile_file_name(bad)) << bad;
}

}  // namespace
}  // namespace tolmo
