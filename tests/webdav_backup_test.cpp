// Against lighttpd; run through tests/with-judges.
#include "http/connect.h"
#include "tests/backup_fixture.h"
#include "tests/support/eventually.h"
#include "tests/support/own_machine.h"
#include "tests/support/shell_script.h"
#include "tests/support/web_servers.h"

namespace tolmo {
namespace {

using testing::HasSubstr;
using testing::Not;

// Runs a real lighttpd that serves WebDAV from site behind a password, and the program with a home
// of its own. Members are destroyed in reverse order, so program goes before home, and server
// before the site folder it was started on.
class WebDavBackup : public testing::Test {
protected:
    void SetUp() override {
        NEEDS_OWN_MACHINE;
        create_directory(site.path() / "www");
        std::ofstream(site.path() / "users") << "me:pass-香-word\n";
        // Each {0} becomes the site folder, so a literal brace added to this config would have to
        // be doubled for fmt. The port is fixed, so two copies of these tests can't share a
        // machine.
        std::ofstream(site.path() / "config") << fmt::format(R"(
            server.modules = ("mod_auth", "mod_authn_file", "mod_webdav")
            server.document-root = "{0}/www"
            server.upload-dirs = ("{0}")
            server.bind = "127.0.0.1"
            server.port = 8080
            webdav.activate = "enable"
            auth.backend = "plain"
            auth.backend.plain.userfile = "{0}/users"
            auth.require = ("/" => ("method" => "basic", "realm" => "dav", "require" => "valid-user"))
            )",
                                                             site.path().string());
        // With -D lighttpd stays in the foreground, so the child is the server itself and not a
        // launcher that exits at once.
        auto started =
            Child::start({.path = "/usr/sbin/lighttpd", .arguments = {"-D", "-f", site.path() / "config"}});
        ASSERT_TRUE(started) << started.failure().full();
        server = *started;
        // A started process may not be listening yet, and without this wait the first request
        // could be refused.
        ASSERT_TRUE(eventually([] { return http::connect("127.0.0.1:8080", "", Wait()).ok(); }));

        write_profile(home, "Here");
        program.emplace(home.path(), DriverOptions{.environment = {{"BRASK_TOLMO_LOG", "debug"}}});
        program->shell("started");
    }

    // Saving succeeds even with a wrong password or path; the mistake shows only in the next
    // command that uses the server.
    void log_in(std::string const& path, std::string const& password = "pass-香-word") {
        program->call("save_webdav_config",
                      {{"url", "http://127.0.0.1:8080" + path}, {"username", "me"}, {"password", password}});
    }
    std::string refusal(std::string_view command, Mapping arguments = {}) {
        return detail_of(program->call_in_vain(command, arguments));
    }

    TemporaryFolder site;
    // Built from site, which must therefore be declared above it. SetUp leaves this folder out, so
    // the first backup has to make it.
    std::filesystem::path const remote = site.path() / "www/brask-tolmo-nox-backup";
    std::shared_ptr<Child> server;
    ProgramHome home;
    std::optional<DrivenProgram> program;
};

TEST_F(WebDavBackup, UploadsListsRestoresAndDeletes) {
    log_in("//");
    program->call("create_webdav_backup");
    // The mv works only if the backup left exactly one archive. Its new name has a space, a
    // non-ASCII letter and a #, all of which need escaping in a URL.
    sh(remote,
       "unzip -tq linux-backup-*.zip; mv *.zip 'a 香#1.zip'; touch -d '2025-03-01 13:05 UTC' *; mkdir "
       "folder");
    // The space becomes %20, the letter its three UTF-8 bytes and # becomes %23. The doubled slash
    // of the saved URL is gone, and the subfolder isn't listed.
    EXPECT_EQ(program->call("list_webdav_backup"),
              List::of(Mapping{{"href", "/brask-tolmo-nox-backup/a%20%E9%A6%99%231.zip"},
                               {"last_modified", "2025-03-01T13:05:00Z"}}));

    // Changed after the backup, so that finding "en" again proves that the restore replaced the
    // config.
    program->call("patch_tolmo_config", {{"payload", Mapping{{"language", "de"}}}});
    program->call("restore_webdav_backup", {{"filename", "a 香#1.zip"}});
    EXPECT_EQ(program->call("get_tolmo_config")["language"], "en");
    EXPECT_EQ(node_of_running_core(*program), "Here");

    program->call("delete_webdav_backup", {{"filename", "a 香#1.zip"}});
    EXPECT_EQ(program->call("list_webdav_backup"), List());
    EXPECT_FALSE(exists(home / "backup_staging"));
}

TEST_F(WebDavBackup, RefusesWhatWouldLoseData) {
    EXPECT_THAT(refusal("create_webdav_backup"), HasSubstr("make sure the webdav config is correct"));
    log_in("/", "wrong-word");
    EXPECT_THAT(refusal("list_webdav_backup"), HasSubstr("401"));
    // The folder's parent is missing on the server, which must be reported and not taken for a
    // folder that already exists.
    log_in("/no/parent");
    EXPECT_EQ(refusal("create_webdav_backup"),
              "Failed to create backup directory: parent directory does not exist");

    log_in("/");
    program->call("create_webdav_backup");
    std::ofstream(remote / "tolmo.yaml") << "language: fa\n";
    // Taken before the refused restores, to show below that none of them changed a document at
    // home.
    auto const before = documents_in(home);
    EXPECT_THAT(refusal("restore_webdav_backup", {{"filename", "tolmo.yaml"}}), HasSubstr("invalid ZIP"));
    EXPECT_THAT(refusal("restore_webdav_backup", {{"filename", "none.zip"}}), HasSubstr("404"));
    // Joined to the folder's URL, these names would mean the folder itself or something outside
    // it, so a delete could take every backup.
    for (auto const* name : {"", ".", "/", "../x"})
        for (auto const* command : {"delete_webdav_backup", "restore_webdav_backup"})
            EXPECT_THAT(refusal(command, {{"filename", name}}), HasSubstr("Invalid backup file name"));
    EXPECT_TRUE(documents_in(home) == before);
    // The archive and the stray tolmo.yaml: the refused deletes removed nothing, and the listing
    // isn't limited to archives.
    EXPECT_EQ(program->call("list_webdav_backup").list()->size(), 2);
    EXPECT_FALSE(exists(home / "backup_staging"));

    program->end();
    // Both passwords used above end in "-word", so one search covers the right and the wrong one,
    // even if the non-ASCII letter were written in another form.
    EXPECT_THAT(home.read("logs/latest.log"),
                testing::AllOf(HasSubstr("Failed to list WebDAV"), Not(HasSubstr("-word"))));
    EXPECT_THAT(home.read("tolmo.yaml"), Not(HasSubstr("-word")));
}

http::Answer const listing{.status = 207, .body = "<multistatus xmlns='DAV:'/>"};

// When making the folder is refused, a listing that works is proof enough that it exists, and the
// backup goes on.
TEST(StrangeWebDavServer, MayRefuseInAnyWayToMakeAFolderThatIsThere) {
    WebServer server;
    ProgramHome home;
    DrivenProgram program(home.path());
    program.shell("started");
    http::Answer const done{.status = 201};
    for (int status : {403, 409, 412, 500}) {
        program.call("save_webdav_config", {{"url", server.url()}, {"username", "u"}, {"password", "p"}});
        http::Answer const refused{.status = status};
        // The answers are used in order: folder refused, folder found by listing it, upload taken,
        // backups listed. A 409 is followed by one more attempt to make a folder, hence the second
        // refusal.
        server.answer(status == 409 ? std::deque{refused, refused, listing, done, listing}
                                    : std::deque{refused, listing, done, listing});
        program.call("create_webdav_backup");
    }
}

TEST(StrangeWebDavServer, MayRefuseToListUnlessItIsAWebPage) {
    WebServer server;
    ProgramHome home;
    DrivenProgram program(home.path());
    program.shell("started");
    http::Answer const done{.status = 201}, page{.status = 200, .body = "<html>Log in"};
    for (auto const& answer : std::vector<http::Answer>{
             {.status = 405}, {.status = 207}, {.status = 200, .body = listing.body}, page}) {
        program.call("save_webdav_config", {{"url", server.url()}, {"username", "u"}, {"password", "p"}});
        // The folder and the upload succeed, so only the final listing differs between rounds. A
        // failed or odd listing leaves the backup a success, but an HTML page means there is no
        // WebDAV folder.
        server.answer({done, done, answer});
        auto const said = program.ask({{"cmd", "create_webdav_backup"}});
        if (answer.body == page.body)
            EXPECT_EQ(said["err"]["fault"]["kind"], "noWebDavFolder");
        else
            EXPECT_EQ(said["err"], Value()) << answer.status;
    }
}

TEST(SilentWebDavServer, IsGivenUpInTimeAndGetsAnUploadTwice) {
    using namespace std::chrono_literals;
    WebServer server(listing);
    ProgramHome home;
    DrivenProgram program(home.path());
    program.shell("started");
    program.call("save_webdav_config", {{"url", server.url()}, {"username", "u"}, {"password", "p"}});
    Mapping const file{{"filename", "a.zip"}};

    // 405 says that the folder exists, 503 fails the first upload and 201 takes the second, which
    // makes four requests with the listing.
    server.answer({{.status = 405}, {.status = 503}, {.status = 201}, listing});
    program.call("create_webdav_backup");
    auto const sent = server.requests();
    ASSERT_EQ(sent.size(), 4);
    EXPECT_THAT(sent[2].body, testing::StartsWith("PK"));
    // The second upload must carry the whole archive again, not what the first left unread.
    EXPECT_TRUE(sent[2].body == sent[1].body);

    struct Case {
        char const* command;
        std::chrono::seconds limit;
        int attempts;
    };
    // The limit holds for each attempt, so a create that gets no answer lasts 2 x 300 s before it
    // fails.
    for (auto [command, limit, attempts] : {Case{"list_webdav_backup", 30s, 1},
                                            {"delete_webdav_backup", 30s, 1},
                                            {"restore_webdav_backup", 300s, 1},
                                            {"create_webdav_backup", 300s, 2}}) {
        server.hold(false);
        program.ask({{"cmd", command}, {"args", file}});  // gets the folder's creation out of the way
        server.hold(true);
        auto requests = server.requests().size();
        auto const call = program.begin({{"cmd", command}, {"args", file}});
        for (int attempt = 0; attempt < attempts; ++attempt) {
            // The request must have reached the server before time is passed, or the limit would
            // run out on something else.
            server.requests(++requests);
            program.pass(limit);
        }
        EXPECT_EQ(detail_of(program.wait_for_answer(call)["err"]), "deadline has elapsed") << command;
        // An unchanged count shows that no further attempt followed the last deadline.
        EXPECT_EQ(server.requests().size(), requests) << command;
    }
    EXPECT_FALSE(exists(home / "backup_staging"));
}

}  // namespace
}  // namespace tolmo
