// What the page asks of the desktop: dialogs, the clipboard, links and the theme.
#include <gtest/gtest.h>

#include "tests/driven_program.h"

namespace tolmo {
namespace {

// Both dialogs are open at once and are answered in the opposite order, so each answer has to find
// its call by the dialog's number.
TEST(DesktopCommands, ADialogAnswersWithAPathOrNullAndHoldsUpNothing) {
    DrivenProgram program;
    auto const filters = List::of(Mapping{{"name", "Backups"}, {"extensions", List::of("zip")}});
    auto open = [&](std::string_view command, Mapping arguments) {
        auto id = program.begin({{"cmd", command}, {"args", arguments}});
        return std::pair(id, program.wait_for_act("dialog"));
    };
    auto [save_call, save] = open("plugin:dialog|save", {{"defaultPath", "a.zip"}, {"filters", filters}});
    auto [open_call, chooser] = open("plugin:dialog|open", {{"title", "Import"}});
    EXPECT_EQ(save["kind"], "save");
    EXPECT_EQ(save["text"], "a.zip");
    EXPECT_EQ(save["filters"], Value(filters));
    EXPECT_EQ(chooser["title"], "Import");

    // A dismissed dialog gives null as a success, not as an error.
    program.shell("answer", {{"dialog", chooser["dialog"]}, {"value", Value()}});
    EXPECT_EQ(program.wait_for_answer(open_call), Value(Mapping{{"id", open_call}, {"ok", Value()}}));
    program.shell("answer", {{"dialog", save["dialog"]}, {"value", "/tmp/b.zip"}});
    EXPECT_EQ(program.wait_for_answer(save_call)["ok"], "/tmp/b.zip");

    // This dialog is left open: an unanswered call must not keep the program from ending with 0.
    program.begin({{"cmd", "plugin:dialog|open"}});
    program.wait_for_act("dialog");
    EXPECT_EQ(program.end(), 0);
}

TEST(DesktopCommands, CopyPasteAndChooseTheTheme) {
    DrivenProgram program;
    EXPECT_EQ(program.call_in_vain("plugin:clipboard-manager|read_text"), "the clipboard holds no text");
    program.call("plugin:clipboard-manager|write_text", {{"text", "香港 01"}});
    EXPECT_EQ(program.call("plugin:clipboard-manager|read_text"), "香港 01");

    // Null is a theme setting of its own and must come back as null, not as the theme set before
    // it.
    for (auto const& theme : {Value("dark"), Value("light"), Value()}) {
        program.call("plugin:window|set_theme", {{"value", theme}});
        EXPECT_EQ(program.shell("state")["theme"], theme);
    }
    program.call_in_vain("plugin:window|set_theme", {{"value", "blue"}});
}

TEST(DesktopCommands, OpenOnlyWebAddresses) {
    DrivenProgram program;
    for (auto url : {"file:///etc/passwd", "javascript:alert(1)//https://", "/etc/passwd", "mailto:a@b", ""})
        program.call_in_vain("plugin:opener|open_url", {{"url", url}});
    // The query with its special characters has to arrive unchanged.
    program.call("plugin:opener|open_url", {{"url", "https://a.example/b?c=*"}});
    EXPECT_EQ(program.wait_for_act("open")["target"], "https://a.example/b?c=*");
}

}  // namespace
}  // namespace tolmo
