/*
 * Plays two users within one process: as root it builds a folder that root owns, then switches the
 * effective user to run the repair or the cleanup. The results are checked as root again, by
 * names, owners, contents and times. Without root's rights there is no second user, and the tests
 * are skipped.
 */
#include "core/owner_identity/data_root_owner.h"

#include <fstream>
#include <set>

#include <gmock/gmock.h>
#include <sys/stat.h>

#include "base/files.h"
#include "tests/support/file_facts.h"
#include "tests/support/temporary_environment.h"
#include "tests/support/temporary_folder.h"

namespace tolmo {
namespace {

namespace fs = std::filesystem;
using testing::ElementsAre;

constexpr uid_t user = 1000;
constexpr char token[] = ".brask-tolmo-service-owner-token";

// A data folder of root's, which others can read, in a folder of the user's.
class DataRootOwner : public testing::Test {
protected:
    // The parent is given to the user, who must be able to create and rename siblings in it, while
    // the data folder stays root's. The mask of 022 makes the files readable to others, without
    // which the user couldn't copy them.
    void SetUp() override {
        if (geteuid() != 0 || chown(parent.path().c_str(), user, user) != 0) GTEST_SKIP() << "no second user";
        auto const mask = umask(022);
        create_directories(root / "profiles");
        for (auto const* name : {"profiles/a.yaml", "tolmo.yaml", token}) std::ofstream(root / name) << name;
        umask(mask);
    }
    // The switch back comes before the return, so the checks of the caller run as root whatever
    // the repair gave.
    Result<> repair_as_user() {
        EXPECT_EQ(seteuid(user), 0);
        auto repaired = ensure_app_data_root_owner(root);
        EXPECT_EQ(seteuid(0), 0);
        return repaired;
    }

    TemporaryFolder const parent;
    fs::path const root = parent.path() / "data";
};

TEST_F(DataRootOwner, AUserGetsACopyWithoutThePrivateFiles) {
    auto const written = last_write_time(root / "tolmo.yaml");
    ASSERT_TRUE(repair_as_user());
    EXPECT_THAT(names_in(root), ElementsAre("profiles", "tolmo.yaml"));
    // The empty name stands for the data folder itself.
    for (auto const* name : {"", "profiles", "profiles/a.yaml"})
        EXPECT_EQ(owner_of(root / name), user) << name;
    EXPECT_EQ(*read_bytes(root / "profiles/a.yaml"), "profiles/a.yaml");
    EXPECT_EQ(last_write_time(root / "tolmo.yaml"), written);
}

TEST_F(DataRootOwner, AFileThatCannotBeCopiedLeavesTheOriginal) {
    // With mode 0600 the file is readable to root alone, so the copy fails inside profiles, after
    // the sibling has been created. The checks below show that the sibling is gone and the
    // original complete.
    chmod((root / "profiles/a.yaml").c_str(), 0600);
    EXPECT_EQ(repair_as_user().failure().full(),
              "failed to move profiles into the recreated root: Permission denied");
    EXPECT_THAT(names_in(parent.path()), ElementsAre("data"));
    EXPECT_THAT(names_in(root), ElementsAre(token, "profiles", "tolmo.yaml"));
    EXPECT_EQ(owner_of(root), 0u);
}

// Root runs the repair here, so the folder and the instance record are its own and stay. The token
// now belongs to the user, which makes it the foreign file.
TEST_F(DataRootOwner, AForeignPrivateFileInAnOwnFolderIsDropped) {
    std::ofstream(root / "singleton-instance.json") << "root's own";
    ASSERT_EQ(chown((root / token).c_str(), user, user), 0);
    ASSERT_TRUE(ensure_app_data_root_owner(root));
    EXPECT_THAT(names_in(root), ElementsAre("profiles", "singleton-instance.json", "tolmo.yaml"));
}

TEST_F(DataRootOwner, AnOriginalThatOnlyRootCanDeleteIsNamed) {
    ASSERT_TRUE(repair_as_user());
    // The user owns the parent but not the original, so they can't remove the entries in it and
    // the repair leaves it behind under this process's ID.
    auto const left = fs::path(fmt::format("{}.stale-{}", root.native(), getpid()));
    ASSERT_EQ(seteuid(user), 0);
    // This one is the user's own and ends in a number, so it is deleted although another process
    // ID made the name. The next one has no number and stays.
    create_directories(fs::path(root.native() + ".stale-1") / "of a killed repair");
    fs::create_directories(root.native() + ".stale-mine");
    EXPECT_THAT(remove_old_data_roots(root), ElementsAre(left));
    ASSERT_EQ(seteuid(0), 0);
    EXPECT_THAT(names_in(parent.path()), ElementsAre("data", left.filename(), "data.stale-mine"));
    EXPECT_TRUE(remove_old_data_roots(root).empty());
}

TEST_F(DataRootOwner, RootIsRefusedWhereverAnotherUsersFilesAre) {
    TemporaryFolder const own;
    auto const ours = own.path().string(), theirs = parent.path().string();
    // Home and data folder vary separately: either one being the other user's is enough for a
    // refusal.
    struct {
        std::string home, data;
        bool allowed;
    } const cases[] = {
        {ours, ours, true}, {ours, theirs, false}, {theirs, ours, false}, {theirs, theirs, false}};
    for (auto const& [home, data, allowed] : cases) {
        TemporaryEnvironment const environment{{"HOME", home.c_str()},
                                               {"XDG_DATA_HOME", data.c_str()},
                                               {"XDG_CONFIG_HOME", nullptr},
                                               {"XDG_CACHE_HOME", nullptr}};
        EXPECT_EQ(refuse_root_in_foreign_home().ok(), allowed) << home << " " << data;
    }
}

}  // namespace
}  // namespace tolmo
