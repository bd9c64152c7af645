/*
 * Runs ChainFiles on real files in a temporary folder, and collects the keys of the notices it
 * posts. The tests cover how each type is parsed, which input is refused with or without a notice,
 * and when a cached item is replaced.
 */
#include "enhance/chain_files.h"

#include <gmock/gmock.h>

#include <fstream>

#include "base/temporary_folder.h"

namespace tolmo {
namespace {

using testing::ElementsAre;
using testing::SizeIs;

class ChainFilesTest : public testing::Test {
protected:
    // Replaces a file of the same name, which is how the tests change one that has already been
    // loaded.
    std::filesystem::path write(std::string_view name, std::string_view content) {
        auto file = folder.path() / name;
        std::ofstream(file) << content;
        return file;
    }

    TemporaryFolder folder;
    std::vector<std::string> notices;
    ChainFiles files{[this](std::string_view key, auto const&) { notices.emplace_back(key); }};
};

TEST_F(ChainFilesTest, ReadsEachTypeInItsWay) {
    // The merge key is resolved on loading: "a" moves out of the nested mapping to stand beside
    // "B".
    auto merge = files.load_chain_item("m", "merge", write("m.yaml", "<<: {a: 1}\nB: 2")).take();
    EXPECT_EQ(merge->uid, "m");
    EXPECT_EQ(merge->merge, (Mapping{{"B", 2}, {"a", 1}}));
    EXPECT_EQ(files.load_chain_item("s", "script", write("s.js", "\nmain")).take()->script, "\nmain");

    // A list without a value and an unknown key are both accepted. Entries to append may be
    // mappings or plain text, while those to delete all become text, so 123 turns into "123".
    auto list = write("list.yaml", "prepend:\nappend: [{name: a}, b]\ndelete: [123, true]\nother: x");
    auto rules = files.load_chain_item("r", "rules", list).take();
    EXPECT_EQ(rules->type, ChainType::Rules);
    EXPECT_THAT(rules->edits.append, SizeIs(2));
    EXPECT_THAT(rules->edits.remove, ElementsAre("123", "true"));
}

TEST_F(ChainFilesTest, RefusesWhatItCannotUse) {
    struct Case {
        std::string_view type, content;
    };
    // All cases reuse the file "x". "prepend: []" alone is refused, and so is an explicit null,
    // although the empty value in the test above passes. The last two hold a usable merge document
    // and fail by their type alone.
    for (auto [type, content] : std::initializer_list<Case>{{"merge", "# only a comment\n"},
                                                            {"merge", "[a]"},
                                                            {"script", "\xff"},
                                                            {"rules", "prepend: []"},
                                                            {"rules", "prepend: ~\nappend: []\ndelete: []"},
                                                            {"rules", ""},
                                                            {"remote", "a: 1"},
                                                            {"Merge", "a: 1"}})
        EXPECT_FALSE(files.load_chain_item("", type, write("x", content))) << type << ": " << content;
    EXPECT_FALSE(files.load_chain_item("", "merge", folder.path() / "gone"));
    // None of the failures so far may have posted anything; they show in the result only.
    EXPECT_THAT(notices, ElementsAre()) << "a new merge document holds only a comment";

    EXPECT_FALSE(files.load_chain_item("", "merge", write("x", "a: [")));
    EXPECT_THAT(notices, ElementsAre("config_validate::yaml_syntax_error"));
}

TEST_F(ChainFilesTest, ReadsAFileAgainOnlyWhenItHasChanged) {
    auto file = write("m.yaml", "a: 1");
    auto first = files.load_chain_item("m", "merge", file).take();
    // Another uid and type still yield the very same handle, since the file is unchanged.
    EXPECT_EQ(files.load_chain_item("other", "script", file).take(), first);
    // The new text is 7 bytes long instead of 4, so the file differs in size even if both writes
    // get the same time stamp.
    write("m.yaml", "a: 1000");
    EXPECT_EQ(files.load_chain_item("m", "merge", file).take()->merge["a"], Value(1000));
    write("m.yaml", "a: [");
    EXPECT_FALSE(files.load_chain_item("m", "merge", file)) << "an older state must not come back";
}

}  // namespace
}  // namespace tolmo
