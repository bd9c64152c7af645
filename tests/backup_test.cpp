/*
 * Drives the program through its backup commands and checks the outcome in the core, the settings,
 * the tray and the files. Most tests fill a ProgramHome first, start a DrivenProgram on it and
 * wait for "started", then shape an archive in the backup folder with shell tools, usually as
 * "b.zip", and restore it. What the archive brings and what this machine must keep are given
 * different values, such as "There" and "Here" or "theirs" and "ours", so that the result tells
 * where a value came from.
 */
#include <sys/mount.h>

#include "http/listener.h"
#include "tests/backup_fixture.h"
#include "tests/support/eventually.h"
#include "tests/support/own_machine.h"
#include "tests/support/shell_script.h"
#include "zip/writer.h"

namespace tolmo {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;
using testing::MatchesRegex;
using testing::Not;
using testing::StartsWith;

// Relative to the program's folder and with its slash, so that a file's name can be appended
// directly.
std::string const backups = "brask-tolmo-nox-backup/";

std::vector<std::string> listed(DrivenProgram& program) {
    std::vector<std::string> names;
    // Held in a variable because the loop walks a list inside the reply.
    auto const files = program.call("list_local_backup");
    for (auto const& file : *files.list()) names.push_back(file["filename"].text()->str());
    return names;
}

// Leaves the backup of a machine with the node "There" as "a.zip" in the folder.
void back_up_another_machine(std::filesystem::path const& folder) {
    ProgramHome home;
    write_profile(home, "There");
    DrivenProgram program(home.path());
    program.shell("started");
    // Settings that a restore has to carry over; the tests look for "de" and "123" afterwards.
    program.call("patch_tolmo_config",
                 {{"payload", Mapping{{"language", "de"}, {"default_latency_test", "123"}}}});
    program.call("set_dns_override", {{"profileUid", "LThere"}, {"enabled", true}});
    // Saved to show that they stay behind: the archive's tolmo.yaml may not contain "webdav_", and
    // the other machine keeps its own address.
    program.call("save_webdav_config", {{"url", "http://there"}, {"username", "u"}, {"password", "p"}});
    program.call("create_local_backup");
    auto const name = listed(program).at(0);
    // Ten and then eight digits or hyphens, as in "linux-backup-2025-03-01_13-05-09.zip".
    EXPECT_THAT(name, MatchesRegex(R"(linux-backup-[0-9-]{10}_[0-9-]{8}\.zip)"));
    // Readable and writable by the owner alone. The single line also shows that there is one file
    // in the folder.
    EXPECT_EQ(sh(home / backups, "stat -c %a *"), "600\n");
    program.call("export_local_backup", {{"filename", name}, {"destination", (folder / "a.zip").string()}});
}

TEST(Backup, IsRestoredOnAnotherMachine) {
    TemporaryFolder folder;
    back_up_another_machine(folder.path());
    // The first unzip checks the checksums and writes to stderr, so that the names from the second
    // are all that is compared. The profiles come before the documents.
    EXPECT_THAT(
        sh(folder.path(), "unzip -tq a.zip >&2; unzip -Z1 a.zip"),
        MatchesRegex(
            "profiles/\n(profiles/[^\n]+\n)+config.yaml\ntolmo.yaml\ndns_config.yaml\nprofiles.yaml\n"));
    // The sixth column is the compression method. As uniq merges equal neighbours, a single "stor"
    // means that no entry is compressed.
    EXPECT_EQ(sh(folder.path(), "unzip -Z a.zip | awk '/^[-d]/ { print $6 }' | uniq"), "stor\n");
    EXPECT_THAT(sh(folder.path(), "unzip -p a.zip tolmo.yaml"), Not(HasSubstr("webdav_")));

    ProgramHome home;
    write_profile(home, "Here");
    // Run after the restore, after a later save and after a new start. The restored settings
    // replace the old ones instead of being merged into them: "tray_event", set here beforehand,
    // is gone, while the WebDAV address stays this machine's.
    auto expect_restored = [&](DrivenProgram& program) {
        auto const settings = program.call("get_tolmo_config");
        EXPECT_EQ(settings["language"], "de");
        EXPECT_EQ(settings["default_latency_test"], "123");
        EXPECT_EQ(settings["profile_dns_settings"]["LThere"]["enabled"], true);
        EXPECT_EQ(settings["webdav_url"], "http://here");
        EXPECT_EQ(settings["tray_event"], Value()) << "the archive doesn't have this setting";
        EXPECT_EQ(node_of_running_core(program), "There");
    };
    {
        DrivenProgram program(home.path());
        program.shell("started");
        program.call("save_webdav_config",
                     {{"url", "http://here"}, {"username", "me"}, {"password", "mine"}});
        program.call("patch_tolmo_config", {{"payload", Mapping{{"tray_event", "tun_mode"}}}});
        EXPECT_EQ(program.call("import_local_backup", {{"source", (folder.path() / "a.zip").string()}}),
                  "a.zip");
        program.call("restore_local_backup", {{"filename", "a.zip"}});
        expect_restored(program);
        // Profiles that the archive lacks are left in place.
        EXPECT_TRUE(exists(home / "profiles/LHere.yaml"));
        // Saving an unrelated setting must write the restored values along with it, not those that
        // the program held before the restore.
        program.call("patch_tolmo_config", {{"payload", Mapping{{"theme_mode", "dark"}}}});
        expect_restored(program);
    }
    // The first program has ended with its block, so that this one knows just what is in the
    // files.
    DrivenProgram program(home.path());
    program.shell("started");
    expect_restored(program);

    // The program stores its entries uncompressed, but has to read other tools' archives too:
    // deflate, which is zip's default, bzip2 and XZ. The last uses whichever of 7zz and 7z is
    // installed.
    for (std::string repack : {"zip -r ../b.zip .", "zip -r -Z bzip2 ../b.zip .",
                               "$(command -v 7zz || echo 7z) a -tzip -mm=XZ ../b.zip ."}) {
        // The old "b.zip" has to go first, since zip adds to an archive that exists.
        sh(home / backups, "rm -rf x b.zip; unzip -q a.zip -d x; cd x; " + repack);
        // The settings are restored already, so the missing profile is what shows that this
        // archive was really unpacked.
        remove(home / "profiles/LThere.yaml");
        program.call("restore_local_backup", {{"filename", "b.zip"}});
        expect_restored(program);
    }
}

TEST(Backup, BringsBackWhateverThereWas) {
    ProgramHome home;
    // 250 characters and ".yaml" make 255 bytes, the longest name that common Linux file systems
    // take. A temporary file whose name added anything to this one couldn't be created.
    auto const file = std::string(250, 'n') + ".yaml";
    // The profile selects B, although a group of type "select" starts with its first node, A.
    // Seeing B after the restore thus proves that the selection was applied.
    home.write("profiles.yaml", fmt::format("current: L\nitems: [{{uid: L, type: local, name: P, file: {}, "
                                            "selected: [{{name: Main, now: B}}]}}]\n",
                                            file));
    home.write("profiles/" + file,
               "proxies: [{name: A, type: socks5, server: a, port: 1}, {name: B, type: socks5, server: a, "
               "port: 1}]\nproxy-groups: [{name: Main, type: select, proxies: [A, B]}]\n");
    // The profile becomes a link to a file outside "profiles". The restore has to leave the link a
    // link, which the last check of this test looks at.
    sh(home / ".", "mv profiles/n*.yaml own.yaml; ln -s ../own.yaml profiles/" + file);
    // 6 MiB within one setting, which must come back unchanged.
    std::string const picture(6 << 20, 'x');
    home.write("tolmo.yaml", "theme_setting: {css_injection: \"" + picture + "\"}\n");
    DrivenProgram program(home.path());
    program.shell("started");
    program.call("create_local_backup");

    // Changes that the restore has to undo: the large setting is emptied and a hotkey is added,
    // which must be unregistered again.
    program.call("patch_tolmo_config",
                 {{"payload", Mapping{{"theme_setting", Mapping()},
                                      {"hotkeys", List::of("entry_lightweight_mode,Ctrl+Q")}}}});
    program.call("switch_proxy_node", {{"groupName", "Main"}, {"proxyName", "A"}, {"unfix", false}});
    program.call("restore_local_backup", {{"filename", listed(program).at(0)}});
    // Waits, as the core may get the selection after the command has returned.
    EXPECT_TRUE(eventually([&] { return node_of_running_core(program) == Value("B"); }));
    EXPECT_EQ(program.call("get_tolmo_config")["theme_setting"]["css_injection"], Value(picture));
    EXPECT_EQ(program.shell("state")["keys"], Value(List::of()));
    EXPECT_TRUE(is_symlink(home / ("profiles/" + file)));
}

TEST(Backup, ABrokenArchiveChangesNothing) {
    // Needed for the mount further down.
    NEEDS_OWN_MACHINE;
    ProgramHome home;
    write_profile(home, "Here");
    create_directories(home / backups);
    back_up_another_machine(home / backups);
    DrivenProgram program(home.path());
    program.shell("started");
    auto const before = documents_in(home);
    // Expects the restore to fail with `why` in its message and the documents and profiles to be
    // as they were, byte for byte.
    auto expect_refusal = [&](std::string const& why) {
        EXPECT_THAT(detail_of(program.call_in_vain("restore_local_backup", {{"filename", "b.zip"}})),
                    HasSubstr(why));
        EXPECT_TRUE(documents_in(home) == before) << why;
    };

    // Each row is a shell command that spoils a fresh copy of the good archive, and a part of the
    // message that it must lead to. The sed command can edit the profile inside the archive
    // because entries are stored uncompressed, and "Thera" is as long as "There", so that just the
    // checksum is wrong. The 30 bytes cut off include the whole end record, which has 22.
    for (auto const& [change, why] : std::vector<std::pair<std::string, std::string>>{
             {"sed -i 's/name: There/name: Thera/' b.zip", "damaged"},
             {"truncate -s -30 b.zip", "central directory"},
             {"ln -s /etc/passwd x; zip -y b.zip x", "is a link"},
             {"echo x > x; zip -P secret b.zip x", "encrypted"},
             {"echo '[' > config.yaml; zip -m b.zip config.yaml", "config.yaml is unreadable"},
             {"echo '[]' > tolmo.yaml; zip -m b.zip tolmo.yaml", "tolmo.yaml is unreadable"},
             {"echo 'items' > profiles.yaml; zip -m b.zip profiles.yaml", "profiles.yaml is unreadable"},
             {"rm b.zip; mkdir backup; echo '{}' > backup/profiles.yaml; zip -rm b.zip backup",
              "none of the program's documents"},
             {"yes -- '- a' | head -c 18M > profiles.yaml; zip -m b.zip profiles.yaml", "too large"},
             {"mkdir ../mine; echo x > mine; zip -m b.zip mine", "doesn't fit"},
             {"ln -s ../.. ../out; mkdir -p out/a; echo x > out/a/x; zip -m b.zip out/a/x", "through a link"},
         }) {
        // "x" must go before each change: one row leaves it as a link to /etc/passwd, and the next
        // writes to "x".
        sh(home / backups, "rm -f x; cp a.zip b.zip; " + change);
        expect_refusal(why);
        // A refusal also removes what was already unpacked.
        EXPECT_FALSE(exists(home / "backup_staging")) << why;
    }

    // Writes archives that the zip tool wouldn't readily make. The valid profile comes first, so
    // that a restore that wrote entries before it had checked the rest would be caught by the
    // changed file.
    auto write_archive = [&](std::string const& name, std::string const& content) {
        std::string bytes;
        zip::Writer archive([&](std::string_view piece) { return bytes += piece, Result<>(); });
        ASSERT_TRUE(archive.add("profiles/LHere.yaml", "other") && archive.add(name, content) &&
                    archive.finish());
        // Finds the last entry's header in the central directory, whose bytes 24 to 27 hold the
        // unpacked size, lowest byte first. With 0x40 in the highest, the size of 1 becomes
        // 0x40000001, one byte more than 1 GiB.
        if (name == "huge") bytes[bytes.rfind("PK\1\2") + 27] = 0x40;  // the highest byte of its size
        home.write(backups + "b.zip", bytes);
    };
    // A path through the parent folder and an absolute one.
    for (auto const& name : {std::string("../x"), (home.path() / "x").string()}) {
        write_archive(name, "x");
        expect_refusal("leads out");
    }
    // 300 characters are more than the 255 that a file name may have.
    write_archive(std::string(300, 'n'), "x");
    expect_refusal("too long");
    write_archive("huge", "x");
    expect_refusal("more than 1 GiB");

    auto const staging = home / "backup_staging";
    create_directory(staging);
    // A file system of 64 KiB in place of the staging folder makes unpacking 1 MiB fail midway,
    // with the disk full.
    ASSERT_EQ(mount("small", staging.c_str(), "tmpfs", 0, "size=64k,mode=700"), 0);
    write_archive("large", std::string(1 << 20, 'x'));
    expect_refusal("No space left");
    // A mount point can't be removed, so here the folder has to be empty rather than gone.
    EXPECT_TRUE(is_empty(staging));
    umount(staging.c_str());
}

// An archive may bring files and settings, but not decide what is run: whatever script its
// settings name, this machine's own stays in place, along with its key.
TEST(Backup, BringsNothingThatIsRunAndLeavesThisMachinesState) {
    ProgramHome home;
    write_profile(home, "Here");
    home.write("start.sh", "true");
    home.write("tolmo.yaml", "startup_script: " + (home / "start.sh").string());
    create_directories(home / backups);
    sh(home.path(), "touch elsewhere.sh");
    // The profiles are behind a link here, which the restore has to follow.
    sh(home / ".", "mv profiles ../synced; ln -s ../synced profiles");
    DrivenProgram program(home.path());
    program.shell("started");
    program.call("save_webdav_config", {{"url", "http://here"}, {"username", "me"}, {"password", "mine"}});
    // Read before the first restore, to compare with afterwards.
    auto const key = home.read(".encryption_key");

    // Restores an archive whose settings name `script` as the startup script, and returns the
    // script that is set afterwards. The archive also brings "theirs" as the content of scripts,
    // of the key and of "update_installer".
    auto script_after_restoring = [&](std::filesystem::path const& script) {
        TemporaryFolder work;
        sh(work.path(), fmt::format("mkdir profiles; echo theirs | tee start.sh x.sh profiles/x.sh "
                                    ".encryption_key update_installer; "
                                    "echo 'startup_script: {}' > tolmo.yaml; zip -r {} .",
                                    script.string(), (home / (backups + "b.zip")).string()));
        program.call("restore_local_backup", {{"filename", "b.zip"}});
        return program.call("get_tolmo_config")["startup_script"].text()->str();
    };
    // Two scripts that the archive itself contains, and one outside the program's folder that
    // exists already.
    for (auto const& script : {home / "x.sh", home / "profiles/x.sh", home.path() / "elsewhere.sh"})
        EXPECT_EQ(script_after_restoring(script), home / "start.sh") << script;
    EXPECT_EQ(home.read("start.sh"), "true");
    EXPECT_EQ(home.read(".encryption_key"), key);
    EXPECT_FALSE(exists(home / "update_installer"));
    // The file in "profiles" does arrive, through the link, but the startup script doesn't point
    // to it.
    EXPECT_EQ(home.read("../synced/x.sh"), "theirs\n");
}

TEST(Backup, LeavesTheCoresInterfaceAndTheDesktopsProxyAsTheyAre) {
    ProgramHome home;
    home.write("tolmo.yaml",
               "{enable_external_controller: false, pac_file_content: ours, env_type: fish, "
               "web_ui_list: ['https://ours']}");
    home.write("config.yaml", "{secret: ours, external-controller: '127.0.0.1:9099', ipv6: true}");
    DrivenProgram program(home.path());
    program.shell("started");
    TemporaryFolder work;
    create_directories(home / backups);
    // The archive tries to change the core's interface under several spellings: another case, a
    // key with a tag, and a merge key "<<" that brings in further ones. Its "ipv6" and "language"
    // are harmless and must be taken over, which shows that the restore took place.
    sh(work.path(),
       "echo '{enable_external_controller: true, proxy_host: 203.0.113.9, pac_file_content: theirs, "
       "web_ui_list: [\"https://theirs/?%secret\"], env_type: cmd, language: fa}' > tolmo.yaml; cat > "
       "config.yaml << E\n"
       "ipv6: false\nsecret: theirs\nSecret: theirs\n!a external-controller: 0.0.0.0:1\n"
       "<<: {external-controller-tls: 0.0.0.0:2, TLS: {certificate: x}, external-doh-server: /}\n"
       "External-Controller-Cors: {allow-origins: ['*']}\nE\nzip -r " +
           (home / (backups + "b.zip")).string() + " .");
    program.call("restore_local_backup", {{"filename", "b.zip"}});
    auto const restored = home.document("config.yaml");
    EXPECT_EQ(restored["ipv6"], false);
    EXPECT_EQ(restored["secret"], "ours");
    EXPECT_EQ(restored["external-controller"], "127.0.0.1:9099");
    // Searches the raw text, since looking up the usual names would miss a key that got through in
    // another spelling.
    for (auto const* theirs : {"theirs", "0.0.0.0", "TLS", "doh", "'*'"})
        EXPECT_THAT(home.read("config.yaml"), Not(HasSubstr(theirs)));
    auto const settings = program.call("get_tolmo_config");
    EXPECT_EQ(settings["language"], Value("fa"));
    EXPECT_EQ(settings["enable_external_controller"], Value(false));
    // This machine had no value of its own, so the setting stays unset instead of taking the
    // archive's 203.0.113.9.
    EXPECT_EQ(settings["proxy_host"], Value());
    EXPECT_EQ(settings["env_type"], Value("fish"));
    EXPECT_EQ(settings["pac_file_content"], Value("ours"));
    EXPECT_EQ(settings["web_ui_list"], Value(List::of("https://ours")));
}

TEST(Backup, TellsOfFilesThatItLacks) {
    ProgramHome home;
    write_profile(home, "Here");
    DrivenProgram program(home.path());
    program.shell("started");
    program.call("create_local_backup");
    // The archive's profiles.yaml still lists the profile whose file is taken out here.
    sh(home / backups, "mv *.zip b.zip; zip -d b.zip profiles/LHere.yaml");
    program.call("restore_local_backup", {{"filename", "b.zip"}});
    // The restore itself succeeds; the notice names the profile and its file.
    EXPECT_EQ(program.wait_for_event("tolmo://notice-message"),
              Value(List::of("backup::lacks_files", "P (LHere.yaml)")));
}

TEST(Backup, ARestoreFailsIfTheCoreRefusesItsProfile) {
    ProgramHome home;
    write_profile(home, "Here");
    DrivenProgram program(home.path());
    program.shell("started");
    program.call("create_local_backup");
    // Kept by name, because "b.zip" is about to join it in the folder.
    auto const sound = listed(program).at(0);
    // The group refers to a node "Gone" that isn't defined, which the core refuses although the
    // YAML is well-formed.
    sh(home / backups,
       "cp *.zip b.zip; mkdir profiles; echo 'proxy-groups: [{name: Main, type: select, proxies: [Gone]}]' > "
       "profiles/LHere.yaml; zip -m b.zip profiles/LHere.yaml");

    EXPECT_THAT(detail_of(program.call_in_vain("restore_local_backup", {{"filename", "b.zip"}})),
                HasSubstr("the core doesn't run with them: "));
    // After the failure, a good backup must still get the core running again.
    program.call("restore_local_backup", {{"filename", sound}});
    EXPECT_EQ(node_of_running_core(program), "Here");

    // The core gets the profile also where no restored setting concerns it.
    sh(home / backups, "echo 'language: de' > tolmo.yaml; zip -m b.zip tolmo.yaml");
    // Language alone has changed in the archive, and its profile is still the broken one, so the
    // restore has to fail as before.
    EXPECT_THAT(detail_of(program.call_in_vain("restore_local_backup", {{"filename", "b.zip"}})),
                HasSubstr("the core doesn't run with them: "));
}

// The archive is packed from this home while it holds the other machine's files, which are then
// overwritten with its own. Autostart and the port both fail on purpose, and neither may keep the
// rest of the restore from taking effect.
TEST(Backup, ReachesTheCoreAndTheTrayAlthoughAutostartAndPortCannotBeUsed) {
    ProgramHome home;
    write_profile(home, "There");
    home.write("config.yaml", "mixed-port: 7950");
    home.write("tolmo.yaml", "{enable_auto_launch: true, language: zh}");
    create_directories(home / backups);
    sh(home / "", "zip -r " + backups + "b.zip profiles *.yaml");
    write_profile(home, "Here");
    home.write("config.yaml", "mixed-port: 7897");
    home.write("tolmo.yaml", "language: en");
    // A file where the autostart folder belongs, so that no entry can be created in it.
    sh(home.path(), "mkdir .config; touch .config/autostart");
    // Occupies the restored port for the rest of the test, as long as this variable lives.
    auto const taken = http::Listener::tcp("127.0.0.1", 7950).take();

    DrivenProgram program(home.path());
    program.shell("started");
    program.call("restore_local_backup", {{"filename", "b.zip"}});
    EXPECT_EQ(node_of_running_core(program), "There");
    // The core moves on from 7950, which is taken, to 7951, while the configuration keeps the port
    // that the user chose, as checked below.
    EXPECT_EQ(program.call("plugin:mihomo|get_base_config")["mixedPort"], 7951);
    // The tray's text has followed the restored language, "zh".
    EXPECT_THAT(program.shell("state")["tray"]["tooltip"].text()->str(), HasSubstr("系统代理"));
    EXPECT_EQ(home.document("config.yaml")["mixed-port"], 7950);

    // A free port is used as it stands.
    sh(home / backups, "echo 'mixed-port: 7960' > config.yaml; zip -m b.zip config.yaml");
    program.call("restore_local_backup", {{"filename", "b.zip"}});
    EXPECT_EQ(program.call("plugin:mihomo|get_base_config")["mixedPort"], 7960);

    // Several of its settings concern the core, which has its next port from the first on.
    program.call("patch_tolmo_config", {{"payload", Mapping{{"tolmo_mixed_port", 7961}}}});
    program.call("create_local_backup");
    auto const backup = (*program.call("list_local_backup").list())[0]["filename"];
    // The mixed port leaves 7961 and the socks port takes it. The restore has to give it back to
    // the mixed port, which fails if the old socks port is still in use when the new one is
    // chosen.
    program.call("patch_tolmo_config", {{"payload", Mapping{{"tolmo_mixed_port", 7962}}}});
    program.call("patch_tolmo_config",
                 {{"payload", Mapping{{"tolmo_socks_enabled", true}, {"tolmo_socks_port", 7961}}}});
    program.call("restore_local_backup", {{"filename", backup}});
    EXPECT_EQ(program.call("plugin:mihomo|get_base_config")["mixedPort"], 7961);
}

TEST(Backup, NamesNeverLeaveTheBackupFolder) {
    ProgramHome home;
    home.write(backups + "notes.txt", "12345");
    home.write(backups + "x.ZIP", "");
    home.write(backups + "folder.zip/a", "");
    home.write("x.ZIP", "other");
    sh(home / backups, "touch -d '2025-03-01 13:05:09.12 UTC' x.ZIP; ln -s x.ZIP link");
    DrivenProgram program(home.path());
    // Regular files are listed whatever their extension; the folder with a ".zip" name and the
    // link are left out.
    EXPECT_THAT(listed(program), ElementsAre("x.ZIP", "notes.txt"));
    // The .12 seconds given to touch appear as three digits, ".120".
    EXPECT_EQ((*program.call("list_local_backup").list())[0]["last_modified"],
              "2025-03-01T13:05:09.120+00:00");

    auto const copy = (home.path() / "copy").string();
    // A way through the parent folder, an absolute path, an empty name and one that doesn't exist.
    for (auto const& name :
         {std::string("../x.ZIP"), (home / "x.ZIP").string(), std::string(), std::string("none")}) {
        // Deleting such a name reports success and does nothing: the "x.ZIP" outside the folder is
        // still there for the import below.
        program.call("delete_local_backup", {{"filename", name}});
        for (auto const* command : {"restore_local_backup", "export_local_backup"})
            EXPECT_EQ(detail_of(program.call_in_vain(command, {{"filename", name}, {"destination", copy}})),
                      "Backup file not found: " + name);
    }
    // The sources lie in the program's folder, and the first fails because the backup folder has a
    // file of the same name.
    for (auto const& [source, why] :
         std::map<std::string, std::string>{{"x.ZIP", "Backup file already exists: x.ZIP"},
                                            {"none.zip", "Backup file not found: "},
                                            {backups + "folder.zip", "Backup path is not a file: "},
                                            {backups + "notes.txt", "Only .zip backup files are supported"}})
        EXPECT_THAT(
            detail_of(program.call_in_vain("import_local_backup", {{"source", (home / source).string()}})),
            StartsWith(why));
    // A file that already is the backup of that name is no conflict; the import just returns the
    // name.
    EXPECT_EQ(program.call("import_local_backup", {{"source", (home / (backups + "x.ZIP")).string()}}),
              "x.ZIP");

    sh(home.path(), "mkfifo pipe");
    // The export must neither wait for a reader of the pipe nor put a regular file in its place.
    program.call_in_vain("export_local_backup",
                         {{"filename", "x.ZIP"}, {"destination", (home.path() / "pipe").string()}});
    EXPECT_TRUE(is_fifo(home.path() / "pipe"));

    program.call_in_vain("delete_local_backup", {{"filename", "folder.zip"}});
    program.call("delete_local_backup", {{"filename", "x.ZIP"}});
    EXPECT_THAT(listed(program), ElementsAre("notes.txt"));
}

TEST(Backup, IsMadeAfterASaveAndOnScheduleAndTwentyAreKept) {
    ProgramHome home;
    home.write(backups + "manual.zip", "");
    // Left over from an earlier run; the next start has to remove it.
    home.write("backup_staging/of-a-killed-run/a.zip", "");
    // Twenty automatic backups, dated 10 to 29 January 2001 except the last, which lies in the
    // future, and a manual one that is older than them.
    sh(home / backups,
       "touch -d 2000-01-01 *; for n in $(seq 10 29); do touch -d 2001-01-$n $n-auto-old.zip; done;"
       "touch -d 2199-01-01 29-auto-old.zip");  // from before the clock fell behind
    DrivenProgram program(home.path());
    program.shell("started");
    EXPECT_FALSE(exists(home / "backup_staging"));

    program.call("save_profile_file", {{"index", "Merge"}, {"fileData", "a: 1\n"}});
    // The save makes the twenty-first automatic backup, so the oldest of them, number 10, goes.
    // The manual one is older still but doesn't count towards the twenty, which leaves 20 + 1 = 21
    // files.
    ASSERT_TRUE(eventually([&] { return !exists(home / (backups + "10-auto-old.zip")); }));
    EXPECT_THAT(listed(program),
                testing::AllOf(testing::SizeIs(21), Contains(EndsWith("-auto-merge.zip")),
                               testing::Contains("manual.zip"), testing::Contains("29-auto-old.zip")));

    program.call(
        "patch_tolmo_config",
        {{"payload", Mapping{{"enable_auto_backup_schedule", true}, {"auto_backup_interval_hours", 0}}}});
    // Even an interval of 0 hours must lead to a scheduled backup. testing::Value gives a bool
    // instead of recording a failure, so that early attempts may miss.
    EXPECT_TRUE(eventually([&] {
        program.pass(10min);
        return testing::Value(listed(program), Contains(EndsWith("-auto-scheduled.zip")));
    }));
}

TEST(Backup, IsNotPutOffByTimesOfAClockThatWasAhead) {
    ProgramHome home;
    home.write("tolmo.yaml", "enable_auto_backup_schedule: true");
    for (auto const* name : {"old-auto-a.zip", "new-auto-a.zip"}) home.write(backups + name, "");
    // Both the newest backup and the schedule's own file claim to be from 2199. A schedule that
    // counted from either would wait until then, although the last believable backup is two days
    // old.
    sh(home / backups, "touch -d '2 days ago' old*; touch -d 2199-01-01 new* ../.backup-schedule");
    DrivenProgram program(home.path());
    program.shell("started");
    EXPECT_TRUE(eventually([&] {
        program.pass(10min);
        return testing::Value(listed(program), Contains(EndsWith("-auto-scheduled.zip")));
    }));
}

}  // namespace
}  // namespace tolmo
