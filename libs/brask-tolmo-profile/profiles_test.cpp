#include "brask-tolmo-profile/profiles.h"

#include <gtest/gtest.h>

namespace tolmo {
namespace {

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
    profiles->items->at(1).file_data = "only in memory";
    EXPECT_EQ(write_yaml(*profiles).take(), text);
    EXPECT_EQ(profiles->get_item("m1").take()->updated, 5u);
    EXPECT_EQ(profiles->get_item("gone").failure().message(), "failed to get the profile item \"uid:gone\"");
    EXPECT_EQ(write_yaml(read_yaml<IProfiles>("# Profiles Config for Nimbro\n").take()).take(),
              "current: null\nitems: null\n");
    EXPECT_FALSE(read_yaml<IProfiles>("items: [{extra: {upload: 1}}]"));
}

TEST(Profiles, FilesLieInTheirFolder) {
    for (auto good : {"R1.yaml", "..a", "节点.js", "a b"})
        EXPECT_TRUE(validate_profile_file_name(good)) << good;
    for (auto bad : {"", ".", "..", "C:", "c:x", "../a", "a/b", "a\\b", "/a"})
        EXPECT_FALSE(validate_profile_file_name(bad)) << bad;
}

}  // namespace
}  // namespace tolmo
