/*
 * Checks how profile and layer files are read, refused and cached, through a real folder. The
 * fixture's load() writes each text to the same file and loads it as the given type, so
 * consecutive loads also pass through the cache. check_chain_item() is tested on bare texts,
 * without a file.
 */
#include "enhance/profile_files.h"

#include <gmock/gmock.h>

#include "data/yaml.h"
#include "tests/support/temporary_home.h"

namespace tolmo {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

class ProfileFilesTest : public testing::Test {
protected:
    // Overwrites "profiles/file" each time. After a load that succeeded, the next content should
    // differ in size, or the cache may take the file for unchanged.
    Result<ChainItemHandle> load(Text type, std::string_view content) {
        home.write("profiles/file", content);
        return files.load_chain_item({.uid = "u", .itype = type, .file = "file"});
    }

    TemporaryHome home;
    std::vector<std::string> notices;
    ProfileFiles files{[this](std::string_view key, auto const&) { notices.emplace_back(key); }};
};

TEST_F(ProfileFilesTest, ReadsEachTypeInItsWay) {
    auto merge = load("merge", "<<: {a: 1}\nB: 2").take();
    EXPECT_EQ(merge->uid, "u");
    EXPECT_EQ(merge->merge, (Mapping{{"B", 2}, {"a", 1}}));
    EXPECT_EQ(load("script", "\nmain").take()->script, "\nmain");
    // A list without a value counts as empty, entries to delete become text even if YAML reads
    // them as a number or a boolean, and unknown keys are ignored.
    auto rules = load("rules", "prepend:\nappend: [{name: a}, b]\ndelete: [123, true]\nother: x").take();
    EXPECT_EQ(rules->type, ChainType::Rules);
    EXPECT_THAT(rules->edits.append, SizeIs(2));
    EXPECT_THAT(rules->edits.remove, ElementsAre("123", "true"));
}

TEST_F(ProfileFilesTest, KeepsTheEntriesOfAnEditListAsWritten) {
    auto groups = load("groups",
                       "b: &b {type: select}\nprepend: [{name: N, <<: *b}]\n"
                       "append: [{z: 010, a: 2}]\ndelete: []")
                      .take();
    // The alias is resolved although its anchor stands under a key that is none of the three
    // lists. Below, 010 is not rewritten as a number and z stays before a.
    EXPECT_EQ(write_yaml(groups->edits.prepend.at(0)), "name: N\ntype: select\n");
    EXPECT_EQ(write_yaml(groups->edits.append.at(0)), "z: 010\na: 2\n");
}

TEST_F(ProfileFilesTest, RefusesWhatItCannotUse) {
    struct Case {
        std::string_view type, content;
    };
    // Failures aren't cached, so one file serves all the cases. The last two have usable content
    // and are refused for their type alone.
    for (auto [type, content] : std::initializer_list<Case>{{"merge", "# only a comment\n"},
                                                            {"merge", "[a]"},
                                                            {"script", "\xff"},
                                                            {"rules", "prepend: a"},
                                                            {"rules", "[a]"},
                                                            {"remote", "a: 1"},
                                                            {"Merge", "a: 1"}})
        EXPECT_FALSE(load(type, content)) << type << ": " << content;
    EXPECT_THAT(notices, IsEmpty()) << "a new merge document holds only a comment";
    // Broken syntax, unlike the cases above, is also told to the user.
    EXPECT_FALSE(load("merge", "a: ["));
    EXPECT_THAT(notices, ElementsAre("config_validate::yaml_syntax_error"));

    // This file exists, so "../tolmo.yaml" below is refused for its path and not because nothing
    // is there.
    home.write("tolmo.yaml", "a: 1");
    for (PrfItem item : {PrfItem{.itype = "merge"},
                         {.itype = "merge", .file = "gone"},
                         {.itype = "merge", .file = "../tolmo.yaml"}})
        EXPECT_FALSE(files.load_chain_item(item));
}

// A missing list, one without a value and an explicit null all count as empty, and so does a whole
// document without content.
TEST_F(ProfileFilesTest, TakesAnEditListWithOnlyOneOfItsLists) {
    for (auto content : {"prepend: [a]", "prepend: [a]\nappend:\ndelete: ~"})
        EXPECT_THAT(load("rules", content)->get()->edits.prepend, SizeIs(1)) << content;
    for (auto content : {"", "# nothing yet\n"}) EXPECT_TRUE(load("groups", content)) << content;
}

TEST_F(ProfileFilesTest, SaysWhereATextCannotBeUsed) {
    struct Case {
        std::string_view type, text, problem;
    };
    // An empty `problem` means that the text passes, one between asterisks is a part of the
    // message, and any other is the whole message. The same two documents fail as "merge" and pass
    // as "remote", since the core takes a profile's first one.
    for (auto [type, text, problem] : std::initializer_list<Case>{
             {"merge", "# nothing yet\n", ""},
             {"merge", "a: 1\n---\nb: 1", "*line 2*"},
             {"merge", "# a list\n\n- a", "expected keys with values at line 3"},
             {"merge", "# a wide space is a text\n\u3000\n", "expected keys with values at line 2"},
             {"merge", "<<: 1", "*merging at line 1*"},
             {"rules", "delete: [a]", ""},
             {"rules", "prepend: []\nappend: a", "*line 2*"},
             {"proxies", "- a", "*line 1*"},
             {"script", "- a", ""},
             {"local", "- a", "expected keys with values at line 1"},
             {"remote", "a: 1\n---\nb: 1", ""},
             {"remote", "a: {<<: 1}", "*merging at line 1*"},
         }) {
        auto const usable = check_chain_item(type, text);
        auto const found = usable ? "" : usable.failure().full();
        if (problem.starts_with('*'))
            EXPECT_THAT(found, testing::HasSubstr(problem.substr(1, problem.size() - 2))) << text;
        else
            EXPECT_EQ(found, problem) << text;
    }
}

TEST_F(ProfileFilesTest, NamesTheMissingFileOfTheCurrentProfile) {
    IProfiles const profiles{.current = "u", .items = std::vector{PrfItem{.uid = "u", .file = "gone.yaml"}}};
    EXPECT_THAT(files.read_current_profile(profiles).failure().full(),
                testing::MatchesRegex(R"(file not found ".*/profiles/gone\.yaml")"));
    // The failure above wasn't kept, so the same object now finds the file. A list of links is no
    // mapping, and the message says what it is instead of giving a YAML error.
    home.write("profiles/gone.yaml", "ss://YQ@a.example:1");
    EXPECT_EQ(files.read_current_profile(profiles).failure().full(),
              "this is a list of links, not a profile");
}

TEST_F(ProfileFilesTest, ReadsAFileAgainOnlyWhenItHasChanged) {
    auto first = load("merge", "a: 1").take();
    // Compares handles, not contents: the unchanged file gives the very same item, although the
    // uid and the type asked for are others.
    EXPECT_EQ(files.load_chain_item({.uid = "other", .itype = "script", .file = "file"}).take(), first);
    // The new text is longer, so its size gives the change away even within one tick of the file
    // system's clock.
    EXPECT_EQ(load("merge", "a: 1000").take()->merge["a"], Value(1000));
    // A failed read leaves the older entry in the cache, but its stamp no longer fits the file, so
    // it isn't returned.
    EXPECT_FALSE(load("merge", "a: [")) << "an older state must not come back";
}

}  // namespace
}  // namespace tolmo
