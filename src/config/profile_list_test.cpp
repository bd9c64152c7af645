/*
 * Exercises the profile list against real files in a temporary home and compares the list in
 * memory with what is on disk. A change to the list and the files of its items has to succeed or
 * fail as one. The fixture's members are constructed in the order of their declaration, so the
 * temporary home comes first, then init_app_home, then the Config that reads from it.
 */
#include "config/profile_list.h"

#include <gmock/gmock.h>

#include "config/app_home.h"
#include "config/profile_items.h"
#include "tests/support/temporary_home.h"

namespace tolmo {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::StartsWith;

class ProfileList : public testing::Test {
protected:
    // Pushes all the items within one edit. Returning true has the list saved along with the edit;
    // the first test returns false instead and finds profiles.yaml unchanged until
    // save_committed_profiles.
    Result<bool> add(std::vector<PrfItem> items) {
        return edit_profiles(config, wait, [&](IProfiles& profiles) -> Result<bool> {
            for (auto const& item : items) profiles.push_item(item);
            return true;
        });
    }

    TemporaryHome home;
    Result<> const prepared = init_app_home();
    Config config{[](auto, auto const&) {}};
    Wait wait;
};

TEST_F(ProfileList, GetsNewItemsWithTheirFiles) {
    edit_profiles(config, wait, [](IProfiles& profiles) -> Result<bool> {
        // Merge and rule edits already have a uid here, so three items are created: the script,
        // the proxies and the groups.
        PrfOption option{.merge = "Merge", .rule_edits = "r1"};
        add_companions(profiles, option);
        EXPECT_THAT(option.script->str(), MatchesRegex("s[0-9a-zA-Z]{11}"));
        EXPECT_EQ(option.rule_edits, "r1");
        return false;
    }).take();

    std::string contents;
    for (auto const& item : *config.profiles.data()->items) {
        // The text must have moved into the item's file by now, so it is read back from there.
        EXPECT_FALSE(item.file_data);
        contents += fmt::format("== {}{}\n{}", *item.itype, fs::path(item.file->view()).extension().string(),
                                read_profile_file(item).take());
    }
    EXPECT_EQ(contents, R"(== script.js
// Define main function (script entry)

function main(config, profileName) {
  return config;
}
== proxies.yaml
# Profile Enhancement Proxies Template for Nimbro

prepend: []

append: []

delete: []
== groups.yaml
# Profile Enhancement Groups Template for Nimbro

prepend: []

append: []

delete: []
)");
    EXPECT_THAT(home.read("profiles.yaml"), HasSubstr("items: null"));
    save_committed_profiles(config, wait).take();
    EXPECT_THAT(home.read("profiles.yaml"),
                StartsWith("# Profiles Config for Nimbro\n\ncurrent: null\nitems:\n- uid: s"));
}

TEST_F(ProfileList, HasTheItemsThatAllProfilesShare) {
    // A file that is already there has to survive, while the absent Merge.yaml gets its template.
    home.write("profiles/Script.js", "// the user's own");
    add_shared_items(config, wait).take();
    EXPECT_EQ(home.read("profiles/Merge.yaml"),
              "# Profile Enhancement Merge Template for Nimbro\n\nprofile:\n  store-selected: true\n");
    EXPECT_EQ(home.read("profiles/Script.js"), "// the user's own");

    auto saved = home.read("profiles.yaml");
    // A second call must find the items present: neither the list nor a file edited in between may
    // change.
    home.write("profiles/Merge.yaml", "a: 1");
    add_shared_items(config, wait).take();
    EXPECT_EQ(home.read("profiles.yaml"), saved);
    EXPECT_EQ(home.read("profiles/Merge.yaml"), "a: 1");
}

TEST_F(ProfileList, AddsNothingToOneThatCouldNotBeRead) {
    home.write("profiles.yaml", "items: [");
    // A Config of its own, constructed after the file was spoilt; the fixture's was built before
    // that.
    Config broken([](auto, auto const&) {});
    add_shared_items(broken, wait).take();
    // The items stay absent rather than empty, and the unreadable file is left for the user to
    // mend.
    EXPECT_FALSE(broken.profiles.data()->items);
    EXPECT_EQ(home.read("profiles.yaml"), "items: [");
}

TEST_F(ProfileList, StaysAsItWasIfAFileCannotBeWritten) {
    add({{.uid = "L1", .file = "L1.yaml", .file_data = "a: 1"}}).take();
    auto before = home.read("profiles.yaml");
    // A directory under the file's name makes the write fail whatever the permissions are.
    create_directory(home / "profiles/L2.yaml");
    EXPECT_THAT(add({{.uid = "L2", .file = "L2.yaml", .file_data = "b: 1"}}).failure().message(),
                testing::MatchesRegex("failed to write to file \"L2.yaml\": .*: Is a directory"));
    EXPECT_EQ(add({{.uid = "L2", .file_data = "b: 1"}}).failure().message(), "the file should not be null");
    EXPECT_EQ(config.profiles.data()->items->size(), 1u);
    EXPECT_EQ(home.read("profiles.yaml"), before);
}

TEST_F(ProfileList, NeverLeavesItsFolder) {
    constexpr auto refusal = "profile file must be a single filename";
    home.write("outside.yaml", "secret");
    // Seen from the profiles folder, this name leads to outside.yaml in the home. Writing, reading
    // and removing each have to refuse it; removal is judged by the file still being there.
    PrfItem item{.uid = "L1", .file = "../outside.yaml", .file_data = "a: 1"};
    EXPECT_EQ(add({item}).failure().message(), refusal);
    EXPECT_EQ(read_profile_file(item).failure().message(), refusal);
    remove_profile_files({*item.file});
    EXPECT_EQ(home.read("outside.yaml"), "secret");
}

// As an editor that keeps the file, or one that replaces it.
TEST_F(ProfileList, KeepsTheAcceptedTextHoweverTheFileIsEdited) {
    add({{.uid = "L1", .itype = "local", .file = "L1.yaml", .file_data = "accepted"}}).take();
    auto profiles = *config.profiles.data();
    profiles.current = "L1";
    auto const file = profile_file_path("L1.yaml").take();
    // The first pass truncates the same file, the second unlinks it and creates a new one. A kept
    // copy that was merely a hard link would show "broken" in the first pass.
    for (bool const is_replaced : {false, true}) {
        IRuntime built;
        built.sources[file] = stamp_of(file).take();
        CurrentText(profiles).keep_as_accepted(built);
        EXPECT_FALSE(with_accepted_text(profiles));  // the same as the present one
        if (is_replaced) fs::remove(file);
        // The temporary stream closes at the end of the statement, so the text is on disk before
        // the next line looks at it.
        std::ofstream(file) << "broken";
        auto const earlier = with_accepted_text(profiles);
        ASSERT_TRUE(earlier);
        EXPECT_EQ(read_profile_file(*earlier->current_item()).take(), "accepted");
        // Puts the accepted text back, since the next pass stamps and keeps whatever the file then
        // holds.
        std::ofstream(file) << "accepted";
    }
}

}  // namespace
}  // namespace tolmo
