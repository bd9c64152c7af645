/*
 * Drives the whole program by commands and judges its profiles by the answers, the events and the
 * files in its home folder. Tests that need a given list write `profiles.yaml` and the texts
 * before they start the program; the others create their profiles by command. A text can be
 * refused for its syntax or by the core, and either refusal must leave the former text in place.
 * The home outlives the programs started in it, so some tests end or kill one and look at what it
 * left, or start the next one there.
 */
#include <gmock/gmock.h>

#include <sys/mount.h>

#include "tests/program_home.h"
#include "tests/running_core.h"
#include "tests/support/eventually.h"
#include "tests/support/own_machine.h"

namespace tolmo {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class ProfilesTest : public testing::Test {
protected:
    static void create(DrivenProgram& program, Mapping item, Value content = {}) {
        program.call("create_profile", {{"item", std::move(item)}, {"fileData", std::move(content)}});
    }
    // Joins the two fields of an error as "CODE detail". Both must be texts, so this doesn't suit
    // commands that fail with a plain string.
    static std::string failure(DrivenProgram& program, std::string_view command, Mapping arguments) {
        auto failure = program.call_in_vain(command, std::move(arguments));
        return fmt::format("{} {}", *failure["code"].text(), *failure["detail"].text());
    }
    // In the order of the list. Items without a name are left out, such as the companions that are
    // created along with a profile.
    static std::vector<std::string> names(DrivenProgram& program) {
        std::vector<std::string> names;
        auto const profiles = program.call("get_profiles");
        for (auto const& item : *profiles["items"].list())
            if (auto const* name = item["name"].text()) names.push_back(name->str());
        return names;
    }

    ProgramHome home;
};

TEST_F(ProfilesTest, AreCreatedChangedAndDeleted) {
    DrivenProgram program(home.path());
    program.shell("started");
    create(program, {{"type", "local"}, {"name", "one"}, {"option", Mapping{{"update_interval", 60}}}},
           "a: 1");
    // With neither name nor content, it gets the name "Local File" and the text of a template, as
    // is checked below.
    create(program, {{"type", "local"}});
    auto profiles = program.call("get_profiles");
    std::vector<Value> created;
    // The list holds the companions too. Their types are kept by uid, so that the uid in a
    // profile's `option` can be followed to its item.
    std::map<std::string, Value> types;
    for (auto const& item : *profiles["items"].list()) {
        types[item["uid"].text()->str()] = item["type"];
        if (item["type"] == Value("local")) created.push_back(item);
    }
    ASSERT_EQ(created.size(), 2);
    auto const first = created[0], second = created[1];
    EXPECT_EQ(profiles["current"], first["uid"]);
    EXPECT_EQ(first["option"]["update_interval"], Value(60));
    EXPECT_EQ(types[first["option"]["groups"].text()->str()], Value("groups"));
    EXPECT_THAT(names(program), ElementsAre("one", "Local File"));

    program.call("patch_profile", {{"index", second["uid"]}, {"profile", Mapping{{"name", "two"}}}});
    // The second takes the place of the first: one, two becomes two, one.
    program.call("reorder_profile", {{"activeId", second["uid"]}, {"overId", first["uid"]}});
    EXPECT_THAT(names(program), ElementsAre("two", "one"));

    EXPECT_EQ(program.call("read_profile_file", {{"index", first["uid"]}}), Value("a: 1"));
    program.call("view_profile", {{"index", first["uid"]}});
    auto file = home / "profiles" / first["file"].text()->str();
    EXPECT_EQ(program.wait_for_act("open")["target"], Value(file.string()));

    program.call("delete_profile", {{"index", first["uid"]}});
    // The deleted one was current, so the event must name the one that takes over.
    EXPECT_EQ(program.wait_for_event("profile-changed"), second["uid"]);
    EXPECT_FALSE(exists(file));
    EXPECT_EQ(program.call("read_profile_file", {{"index", second["uid"]}}),
              Value("# Profile Template for Nimbro\n\nproxies: []\n\nproxy-groups: []\n\nrules: []\n"));
    program.end();

    // A second program on the same home knows just what the first one saved.
    DrivenProgram again(home.path());
    EXPECT_THAT(names(again), ElementsAre("two"));
}

TEST_F(ProfilesTest, SayWhyTheyStayAsTheyAre) {
    DrivenProgram program(home.path());
    auto create_in_vain = [&](Mapping item) { return failure(program, "create_profile", {{"item", item}}); };
    EXPECT_EQ(create_in_vain({}), "PROFILE_CREATE_FAILED type should not be null");
    // Types are compared with their case: "local" is accepted elsewhere, "Local" isn't.
    EXPECT_EQ(create_in_vain({{"type", "Local"}}),
              "PROFILE_CREATE_FAILED invalid profile item type \"Local\"");
    // One set of arguments serves all four commands, though `profile` matters to `patch_profile`
    // alone; the others are called elsewhere with no more than the index.
    Mapping const missing{{"index", "L1"}, {"profile", Mapping{{"name", "x"}}}};
    for (auto [command, text] : std::initializer_list<std::pair<std::string_view, std::string_view>>{
             {"patch_profile", "PROFILE_UPDATE_FAILED failed to find the profile item \"uid:L1\""},
             {"delete_profile", "PROFILE_DELETE_FAILED failed to get the profile item \"uid:L1\""},
             {"read_profile_file", "PROFILE_READ_FAILED failed to get the profile item \"uid:L1\""},
             {"view_profile", "PROFILE_OPEN_FAILED failed to get the profile item \"uid:L1\""},
         })
        EXPECT_EQ(failure(program, command, missing), text);
}

// Although the first one becomes the current one whatever it holds.
TEST_F(ProfilesTest, AreSaidToBeUnusedIfTheCoreRefusesTheFirst) {
    DrivenProgram program(home.path());
    program.shell("started");
    // Valid YAML, but two proxies share the name A, which the core refuses.
    create(program, {{"type", "local"}}, "proxies: [{name: A, type: direct}, {name: A, type: direct}]");
    auto const current = program.call("get_profiles")["current"];
    // It is current already, yet choosing it again must bring the core's verdict rather than count
    // as done.
    auto const chosen = program.call("patch_profiles_config", {{"profiles", Mapping{{"current", current}}}});
    EXPECT_EQ(chosen["status"], "invalid");
    EXPECT_EQ(program.call("get_runtime_state")["profileProblem"]["kind"], "refused");
}

TEST_F(ProfilesTest, KeepTheirFileUnlessANewContentIsValid) {
    home.write("profiles.yaml", R"(items:
- {uid: m1, type: merge, file: m1.yaml}
- {uid: r1, type: rules, file: r1.yaml}
- {uid: s1, type: script, file: s1.js}
- {uid: L1, type: local, file: L1.yaml}
)");
    // The other three items have no file yet, so a refused text for them must not leave one
    // behind.
    home.write("profiles/m1.yaml", "a: 1");
    DrivenProgram program(home.path());
    auto save = [&](Value uid, Value content) {
        return program.call("save_profile_file", {{"index", uid}, {"fileData", content}});
    };
    Value const valid = Mapping{{"status", "valid"}};
    // Null instead of a text is accepted and changes nothing: the file still holds `a: 1` further
    // down.
    EXPECT_EQ(save("m1", {}), valid);
    EXPECT_EQ(save("m1", "b: [")["kind"], Value("yamlSyntax"));
    EXPECT_EQ(program.wait_for_event("tolmo://notice-message").list()->begin()[0],
              Value("config_validate::merge_syntax_error"));
    EXPECT_EQ(program.call("read_profile_file", {{"index", "m1"}}), Value("a: 1"));
    for (auto const* text : {"b: 1\n---\nc: 1", "b:\n  <<: 1"}) {
        auto const refusal = save("m1", text);
        EXPECT_EQ(refusal["kind"], Value("yamlSyntax"));
        EXPECT_THAT(refusal["message"].text()->str(), testing::HasSubstr("line 2"));
    }
    EXPECT_EQ(save("m1", "b: 1"), valid);
    EXPECT_EQ(program.call("read_profile_file", {{"index", "m1"}}), Value("b: 1"));

    // `opened` is the text that the editor started from. It must equal the file's present one, or
    // the save would overwrite a change made in between. Here the file holds `b: 1`, so "a: 1" is
    // refused and "b: 1" goes through.
    auto const save_opened = [&](Value opened) {
        return Mapping{{"index", "m1"}, {"fileData", "c: 1"}, {"opened", opened}};
    };
    EXPECT_EQ(program.call_in_vain("save_profile_file", save_opened("a: 1"))["code"],
              Value("PROFILE_FILE_CHANGED"));
    EXPECT_EQ(program.call("read_profile_file", {{"index", "m1"}}), Value("b: 1"));
    EXPECT_EQ(program.call("save_profile_file", save_opened("b: 1")), valid);

    EXPECT_EQ(save("s1", "let a = 1")["kind"], Value("scriptMissingMain"));
    // The refusal mustn't create the file that was missing before.
    EXPECT_FALSE(exists(home / "profiles/s1.js"));
    EXPECT_EQ(program.call("read_profile_file", {{"index", "s1"}}), Value(""));
    EXPECT_EQ(save("s1", "function main(config) { return config }"), valid);

    // A whole configuration is judged by the core.
    std::string const node = "{name: a, type: direct}";
    EXPECT_EQ(save("L1", fmt::format("proxies: [{}]", node)), valid);
    // The same node twice gives two proxies named a; once was valid.
    EXPECT_EQ(save("L1", fmt::format("proxies: [{0}, {0}]", node))["kind"], Value("coreRejected"));
    EXPECT_EQ(save("L1", "rules: ['MATCH,timeout']")["kind"], Value("coreRejected"));
    // But only for what it gets to see.
    std::string const runs = "proxy-groups: [{name: G, type: select, proxies: [DIRECT, gone]}]";
    // No proxy or group is called `gone`, yet the text counts as valid.
    EXPECT_EQ(save("L1", runs), valid);
    // The same verdict without an index, for a text that belongs to no item.
    EXPECT_EQ(program.call("check_profile_text", {{"fileData", runs}}), valid);
}

// The text alone is valid; only the configuration that is built with it isn't.
TEST_F(ProfilesTest, GetTheirFormerTextBackIfTheCoreRefusesTheWhole) {
    // L1 names m1 and s1 as its companions. It doesn't name Merge, but that one goes into the
    // built configuration as well, or the core couldn't object to it below.
    home.write("profiles.yaml", R"(current: L1
items:
- {uid: L1, type: local, file: L1.yaml, option: {merge: m1, script: s1}}
- {uid: m1, type: merge, file: m1.yaml}
- {uid: s1, type: script, file: s1.js}
- {uid: Merge, type: merge, file: Merge.yaml}
)");
    home.write("profiles/L1.yaml", "proxies: []");
    home.write("profiles/m1.yaml", "a: 1");
    home.write("profiles/Merge.yaml", "a: 1");
    DrivenProgram program(home.path());
    program.shell("started");
    // No proxy or group is called `nowhere`, so each text makes a rule without a target, by
    // another way into the configuration.
    for (auto const& [uid, text] :
         {std::pair("m1", "rules: ['MATCH,nowhere']"), std::pair("Merge", "rules: ['MATCH,nowhere']"),
          std::pair("s1", "const main = config => ({...config, rules: ['MATCH,nowhere']})")})
        EXPECT_EQ(program.call("save_profile_file", {{"index", uid}, {"fileData", text}})["kind"],
                  Value("coreRejected"))
            << uid;
    EXPECT_EQ(home.read("profiles/m1.yaml"), "a: 1");
    EXPECT_EQ(home.read("profiles/Merge.yaml"), "a: 1");
    EXPECT_FALSE(exists(home / "profiles/s1.js"));
    // If one of the three texts had stayed, building the whole again would fail here.
    EXPECT_EQ(program.call("enhance_profiles")["status"], Value("valid"));
}

TEST_F(ProfilesTest, GiveWayToTheNextOneInTheCoreFirst) {
    // L1 is valid, L2 parses but has a duplicate name, and L3 doesn't even parse. So at first
    // nothing can follow L1.
    home.write("profiles.yaml", R"(current: L1
items:
- {uid: L1, type: local, file: L1.yaml}
- {uid: L2, type: local, file: L2.yaml}
- {uid: L3, type: local, file: L3.yaml}
)");
    home.write("profiles/L1.yaml", "proxies: [{name: a, type: direct}]");
    home.write("profiles/L2.yaml", "proxies: [{name: b, type: direct}, {name: b, type: direct}]");
    home.write("profiles/L3.yaml", "proxies: [");
    DrivenProgram program(home.path());
    program.shell("started");
    // The list and the built configuration together; a deletion that fails must change neither.
    auto const before = home.read("profiles.yaml") + home.read("brask-tolmo.yaml");
    EXPECT_THAT(failure(program, "delete_profile", {{"index", "L1"}}), HasSubstr("b is the duplicate name"));
    EXPECT_EQ(home.read("profiles.yaml") + home.read("brask-tolmo.yaml"), before);
    EXPECT_EQ(program.call("get_profiles")["current"], Value("L1"));

    // Now L3 is valid. The deletion must pass over L2, which is still refused, and settle on L3.
    home.write("profiles/L3.yaml", "proxies: [{name: c, type: direct}]");
    program.call("delete_profile", {{"index", "L1"}});
    EXPECT_EQ(program.call("get_profiles")["current"], Value("L3"));
    EXPECT_THAT(home.read("brask-tolmo.yaml"), HasSubstr("\"c\""));
    EXPECT_FALSE(exists(home / "profiles/L1.yaml"));
}

TEST_F(ProfilesTest, NeverLeaveADeletedCompanionCurrent) {
    // The current item is r1, a companion of L1, not L1 itself. Comparing the deleted uid with
    // `current` would miss that r1 goes too.
    home.write("profiles.yaml", R"(current: r1
items:
- {uid: r1, type: rules, file: r1.yaml}
- {uid: L1, type: local, file: L1.yaml, option: {rules: r1}}
- {uid: L2, type: local, file: L2.yaml}
)");
    home.write("profiles/r1.yaml", "prepend: []");
    home.write("profiles/L2.yaml", "proxies: [{name: b, type: direct}]");
    DrivenProgram program(home.path());
    program.shell("started");
    program.call("delete_profile", {{"index", "L1"}});
    EXPECT_EQ(program.call("get_profiles")["current"], Value("L2"));
    EXPECT_THAT(home.read("brask-tolmo.yaml"), HasSubstr("\"b\""));
}

TEST_F(ProfilesTest, AreSavedOneTextAfterTheOther) {
    home.write("profiles.yaml", "items: [{uid: m1, type: merge, file: m1.yaml}]");
    home.write("profiles/m1.yaml", "a: 1");
    DrivenProgram program(home.path());
    // About 60,000 lines of 50 characters, with the error at the very end, so that the parser has
    // to read all of it and the check takes a while.
    std::string broken = "rules:\n";
    while (broken.size() < 3'000'000) broken += "- DOMAIN-SUFFIX,a-rather-long-name.example,DIRECT\n";
    broken += "- [";
    auto const save_both = [&](std::string_view first, std::string_view second) {
        auto const save = [&](std::string_view text) {
            // Begun, not called: the second save has to arrive while the first is still being
            // checked.
            return program.begin(
                {{"cmd", "save_profile_file"}, {"args", Mapping{{"index", "m1"}, {"fileData", text}}}});
        };
        auto const status = [&](auto id) {
            return program.wait_for_answer(id)["ok"]["status"].text()->str();
        };
        auto const one = save(first), other = save(second);
        return status(one) + " " + status(other);
    };
    EXPECT_EQ(save_both(broken, broken + "["), "invalid invalid");
    // Compared outside of the macro, since EXPECT_EQ would print both texts on failure, which may
    // be three megabytes.
    EXPECT_TRUE(home.read("profiles/m1.yaml") == "a: 1");
    // The short text is checked far sooner than the long one. If the saves overlapped, the first
    // could put `a: 1` back after the second had written `b: 1`.
    EXPECT_EQ(save_both(broken, "b: 1"), "invalid valid");
    EXPECT_TRUE(home.read("profiles/m1.yaml") == "b: 1");
}

TEST_F(ProfilesTest, KeepTheirFileIfTheProgramDiesDuringTheCheck) {
    home.write("profiles.yaml", "items: [{uid: L1, type: local, file: L1.yaml}]");
    home.write("profiles/L1.yaml", "proxies: []");
    DrivenProgram program(home.path());
    program.shell("started");
    Mapping const save{{"index", "L1"}, {"fileData", "rules: ['MATCH,nowhere']"}};
    // The message names the profile's own file, even if the check read the text from another.
    EXPECT_THAT(program.call("save_profile_file", save)["message"].text()->str(),
                HasSubstr("profiles/L1.yaml"));

    // Holds up the core's check, so that the kill falls in the middle of it.
    home.plan_core("check: {after: 60000}");
    auto const starts = core_journal(home.path(), "start").size();
    program.begin({{"cmd", "save_profile_file"}, {"args", save}});
    // A further start in the core's journal shows that the check has begun. Killing earlier would
    // prove nothing.
    ASSERT_TRUE(eventually([&] { return core_journal(home.path(), "start").size() > starts; }));
    program.kill();
    EXPECT_EQ(home.read("profiles/L1.yaml"), "proxies: []");

    home.plan_core("{}");
    DrivenProgram again(home.path());
    again.shell("started");
    // What the killed program left of its check must be gone once the next one has started.
    for (auto const& file : std::filesystem::directory_iterator(home / "profiles"))
        EXPECT_FALSE(file.path().filename().string().starts_with("check")) << file;
}

TEST_F(ProfilesTest, SayThatTheDiskIsFull) {
    NEEDS_OWN_MACHINE;
    // The folder that holds the profiles and the logs becomes a disk of 1 MiB.
    auto const disk = (home / "logs").parent_path();
    create_directories(disk);
    ASSERT_EQ(mount("small", disk.c_str(), "tmpfs", 0, "size=1m"), 0) << "run this through tests/own-machine";
    // A shared_ptr calls its deleter even for a null pointer. It is declared before the program
    // and so unmounts after that has ended, whichever way the test is left.
    std::shared_ptr<void> const unmount(nullptr, [&](void*) { umount2(disk.c_str(), MNT_DETACH); });
    home.write("profiles.yaml", "items: [{uid: L1, type: local, file: L1.yaml}]");
    home.write("profiles/L1.yaml", "proxies: [{name: a, type: direct}]");
    // The logs go to the larger disk through a link, or the messages checked at the end couldn't
    // be written either.
    create_directory(home.path() / "logs");
    create_directory_symlink(home.path() / "logs", home / "logs");
    DrivenProgram program(home.path());
    program.shell("started");
    // As large as the whole disk, so it takes whatever room is left.
    home.write("ballast", std::string(1 << 20, 'x'));

    constexpr std::string_view why = "No space left on device";
    for (auto const& [command, arguments] : std::map<std::string, Mapping>{
             {"save_profile_file", {{"index", "L1"}, {"fileData", "a: 1"}}},
             {"create_profile", {{"item", Mapping{{"type", "local"}}}}},
         })
        EXPECT_THAT(program.call_in_vain(command, arguments)["detail"].text()->str(), HasSubstr(why));
    // Unlike the two above, a switch doesn't fail as a command: it answers, with the reason in
    // `message`.
    auto const switched = program.call("patch_profiles_config", {{"profiles", Mapping{{"current", "L1"}}}});
    EXPECT_THAT(switched["message"].text()->str(), HasSubstr(why));
    program.end();
    // `[^\n]*` keeps the match within one line, so the reason must stand beside the message it
    // belongs to.
    for (std::string line : {"failed to create the profile", "更新过程发生错误"})
        EXPECT_THAT(home.read("logs/latest.log"),
                    testing::ContainsRegex(line + "[^\n]*No space left on device"));
}

TEST_F(ProfilesTest, LeaveFilesOutsideTheirFolderAlone) {
    home.write("profiles.yaml", "items: [{uid: L1, type: local, file: ../outside.yaml}]");
    home.write("outside.yaml", "secret");
    DrivenProgram program(home.path());
    program.shell("started");
    constexpr std::string_view refusal = "profile file must be a single filename";
    for (auto command : {"read_profile_file", "view_profile", "save_profile_file"})
        EXPECT_EQ(program.call_in_vain(command, {{"index", "L1"}, {"fileData", "x"}})["detail"],
                  Value(refusal));
    // Nor can such a path be brought in by a change to the item.
    EXPECT_EQ(failure(program, "patch_profile", {{"index", "L1"}, {"profile", Mapping{{"file", "../x"}}}}),
              fmt::format("PROFILE_UPDATE_FAILED {}", refusal));
    // The item can still be deleted, but the file it points to stays.
    program.call("delete_profile", {{"index", "L1"}});
    EXPECT_EQ(home.read("outside.yaml"), "secret");
}

// Whenever the program is killed, the list is whole, and all of its items have their files.
TEST_F(ProfilesTest, SurviveTheProgramsSuddenEnd) {
    std::size_t count = 0;
    for (int run = 0; run < 10; ++run) {
        // Starts on what the kill before has left, so the list grows from run to run.
        DrivenProgram program(home.path());
        program.shell("started");
        create(program, {{"type", "local"}});
        // After 0, 2, 4 and up to 18 ms, so that the end meets the creation at different stages.
        program.kill_after(std::chrono::milliseconds(run * 2));
        // The loop has no end of its own: it is left when a call throws because the program is
        // gone.
        EXPECT_THROW(for (;;) create(program, {{"type", "local"}}), std::runtime_error);

        auto profiles = home.document("profiles.yaml");
        auto const& items = *profiles["items"].list();
        // At least the profile created before the countdown must have been kept.
        EXPECT_GT(items.size(), count);
        // A local profile comes with its companions as six items, and two are shared: one profile
        // makes 8, three make 20. Another remainder means that a profile was saved in part.
        EXPECT_EQ(items.size() % 6, 2u);  // besides those that all profiles share
        count = items.size();
        for (auto const& item : items) EXPECT_TRUE(exists(home / "profiles" / item["file"].text()->str()));
    }
}

}  // namespace
}  // namespace tolmo
