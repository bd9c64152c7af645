#include "utils/yaml_file.h"

#include <fstream>

#include <gtest/gtest.h>

#include "tests/support/temporary_folder.h"

namespace tolmo {
namespace {

struct Item {
    std::optional<std::string> uid;
    std::optional<std::uint64_t> updated;

    static constexpr auto fields = std::array{field<&Item::uid>("uid"), field<&Item::updated>("updated")};
};

TEST(YamlFile, KeepsARecordUnderItsHeader) {
    TemporaryFolder folder;
    auto file = folder.path() / "profiles.yaml";
    ASSERT_TRUE(save_yaml(file, Item{.uid = "香港", .updated = 3}, "# Profiles Config for Nimbro").ok());
    EXPECT_EQ(read_text(file).take(), "# Profiles Config for Nimbro\n\nuid: 香港\nupdated: 3\n");
    EXPECT_EQ(read_yaml<Item>(file).take().uid, "香港");

    ASSERT_TRUE(save_yaml(file, Mapping{{"mode", "rule"}}).ok());
    EXPECT_EQ(read_text(file).take(), "mode: rule\n");
}

TEST(YamlFile, SaysWhyItCouldNotBeRead) {
    TemporaryFolder folder;
    auto file = folder.path() / "tolmo.yaml";
    auto name = file.string();
    EXPECT_EQ(read_yaml<Item>(file).failure().full(), "file not found \"" + name + "\"");
    create_symlink(file, file);  // there, but not to be looked at
    EXPECT_EQ(read_yaml<Item>(file).failure().message(), "failed to read YAML file " + name);
    remove(file);
    std::ofstream(file) << "caf\xE9";
    EXPECT_EQ(read_yaml<Item>(file).failure().message(), "failed to read YAML file " + name);
    std::ofstream(file) << "uid: [";
    EXPECT_EQ(read_yaml<Item>(file).failure().message(), "failed to parse YAML file " + name);
}

}  // namespace
}  // namespace tolmo
