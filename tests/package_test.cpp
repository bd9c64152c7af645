// What a package does that is run by hand, and the uninstaller. The updates are in update_test.cpp.
#include <gmock/gmock.h>

#include "tests/installed_copy.h"
#include "tests/program_home.h"
#include "tests/running_core.h"
#include "tests/support/eventually.h"

namespace tolmo {
namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;

class Package : public testing::Test {
protected:
    // `program` is the script in the place of the program; the driver lies beside it.
    void install(std::string const& program) const {
        std::ofstream(work.path() / "brask-tolmo") << "#!/bin/sh\n" << program << '\n';
        run(R"(SIDECAR=. "$BUILT/../../cmake/make-package" package brask-tolmo "$BUILT/brask-tolmo-driver" \
            "$BUILT/brask-tolmo-uninstall"; CDPATH=. sh ./package)");
    }
    std::string run(std::string const& script) const {
        return sh(work.path(), fmt::format("unset XDG_DATA_HOME XDG_CONFIG_HOME XDG_CACHE_HOME; "
                                           "export HOME={0} XDG_RUNTIME_DIR={0}/run BUILT='{1}'; {2}",
                                           home.path().string(), built_programs().string(), script));
    }

    TemporaryFolder work;
    ProgramHome home;
    std::filesystem::path const folder = home.path() / ".local/opt/brask-tolmo";
};

TEST_F(Package, IsInstalledForTheUserAndReplacesTheProgramThatRuns) {
    install("touch started");
    EXPECT_TRUE(eventually([&] { return exists(folder / "started"); }));
    EXPECT_THAT(run("cat ~/.local/share/applications/brask-tolmo.desktop"),
                HasSubstr(fmt::format("\nExec={}/brask-tolmo %u\n", folder.string())));

    DrivenProgram program(home.path(), {.command = {folder / "brask-tolmo-driver"}});
    program.shell("started");
    install("exec ./brask-tolmo-driver");
    program.wait_for_act("restart");
    program.shell("started");

    // The user moves it while it runs, and starts it there.
    run("mv ~/.local/opt/brask-tolmo ~/'my programs'; ~/'my programs'/brask-tolmo-driver </dev/null");
    program.wait_for_act("restart");
    program.shell("started");
    // Xfce would never show the entry with this key, since the path has a blank.
    EXPECT_THAT(run("cat ~/.local/share/applications/brask-tolmo.desktop"), Not(HasSubstr("TryExec")));
    EXPECT_THAT(run("sh ./package"),
                HasSubstr(fmt::format("installed in {}/my programs.", home.path().string())));
}

TEST_F(Package, LeavesTheOldVersionIfItIsIncomplete) {
    install("true");
    // A new file, since the installed one may just be starting and can't be written then.
    EXPECT_THAT(run("cd ~/.local/opt/brask-tolmo; rm brask-tolmo; echo old >brask-tolmo; cd - >/dev/null; "
                    "head -c -100 package >cut; ! sh ./cut 2>&1; cat ~/.local/opt/brask-tolmo/brask-tolmo"),
                EndsWith("this file is incomplete: then download it again.\nold\n"));
}

TEST_F(Package, LeavesTheOldVersionIfItIsForAnotherKindOfProcessor) {
    install("echo old");
    EXPECT_THAT(run(R"(head -c 18 /bin/sh >brask-tolmo; echo xx >>brask-tolmo
        SIDECAR=. "$BUILT/../../cmake/make-package" package brask-tolmo
        ! sh ./package 2>&1; ~/.local/opt/brask-tolmo/brask-tolmo)"),
                EndsWith("built for another kind of processor.\nold\n"));
}

TEST_F(Package, LeavesANewerCoreInPlace) {
    for (auto const* version : {"v1.19.4", "v1.19.31", "v1.19.5"}) {
        run(fmt::format("printf '#!/bin/sh\\necho Core Name {} linux' >tolmo-mihomo", version));
        install("true");
    }
    EXPECT_EQ(run("~/.local/opt/brask-tolmo/tolmo-mihomo -v"), "Core Name v1.19.31 linux\n");
}

TEST_F(Package, IsRemovedWithItsEntriesButWithoutTheUsersData) {
    install("true");
    home.write("tolmo.yaml", "language: en");
    // ./run may have started the program in another folder.
    run(R"(mkdir built; cp /bin/sleep built/brask-tolmo; built/brask-tolmo 60 >/dev/null 2>&1 &
        mkdir -p ~/.config/autostart
        cp ~/.local/share/applications/brask-tolmo.desktop ~/.config/autostart
        printf '%s\n' x-scheme-handler/brask=brask-tolmo.desktop text/html=a.desktop \
            'x-scheme-handler/brask=a.desktop;brask-tolmo.desktop;' >~/.config/mimeapps.list
        touch ~/.local/opt/brask-tolmo/LICENSE ~/.local/opt/brask-tolmo/brask-tolmo-2.6.0.run
        ~/.local/opt/brask-tolmo/brask-tolmo-uninstall
        if wait $!; then exit 1; fi)");
    EXPECT_EQ(run("cd; find . -name .npm -prune -o -type f -print | sort"),
              "./.config/mimeapps.list\n./.local/opt/brask-tolmo/LICENSE\n"
              "./.local/opt/brask-tolmo/brask-tolmo-2.6.0.run\n./.local/share/app.brask.tolmo/"
              "tolmo.yaml\n");
    EXPECT_EQ(run("cat ~/.config/mimeapps.list"), "text/html=a.desktop\nx-scheme-handler/brask=a.desktop;\n");

    // In the terminal of VS Code's snap, which keeps the user's own folder in the second variable.
    run("export XDG_DATA_HOME=~/snap/code/1 XDG_DATA_HOME_VSCODE_SNAP_ORIG=~/.local/share; sh ./package; "
        "~/.local/opt/brask-tolmo/brask-tolmo-uninstall --data");
    EXPECT_FALSE(exists(home / "."));
    EXPECT_FALSE(exists(home.path() / "snap"));
}

}  // namespace
}  // namespace tolmo
