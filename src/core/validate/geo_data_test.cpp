/*
 * Tests how each configuration gets a folder of geo data that belongs to the addresses in its
 * geox-url, while those without addresses use the folder "shared". use_geo_data puts a
 * configuration's folder in the place where the core reads, and prepare_home_for_check returns a
 * folder in which a configuration can be tried first. The cases switch between configurations,
 * write as the core or a user would, and compare bytes to see whose data lies where. Further cases
 * cover damaged and unfinished files, links, folders that can't be made and the removal of old
 * folders.
 */
#include "core/validate/geo_data.h"

#include <gtest/gtest.h>

#include <set>

#include <sys/stat.h>

#include "base/folder.h"
#include "core/validate/geo_data_files.h"
#include "data/yaml.h"
#include "tests/support/geo_data.h"
#include "tests/support/temporary_home.h"

namespace tolmo {
namespace {

using namespace std::string_literals;

// Whole files that differ by their label, so that the bytes tell whose data a folder holds. The
// one called mine is made with '\n' since it serves as geoip.dat, which must hold addresses.
std::string const ours = some_lists("ours"), theirs = some_lists("theirs"), mine = some_lists("mine", '\n');
std::string const our_database = some_database("ours"), their_database = some_database("theirs");

Mapping with_addresses(std::string const& host) {
    return {{"mode", "rule"},
            {"geox-url", Mapping{{"geosite", "https://" + host}, {"asn", ""}}},
            {"rules", List()}};
}

TEST(GeoData, BelongToTheirAddresses) {
    auto const a = geo_data_folder(write_core_yaml(with_addresses("a")));
    EXPECT_NE(a, geo_data_folder(write_core_yaml(with_addresses("b"))));
    // There is no geox-url at the top level here, just one below x.
    EXPECT_EQ(geo_data_folder("mode: rule\nx:\n  geox-url: {}\n"), "shared");
    // One setting in several spellings: in flow style, in capitals, with an escaped hyphen and a
    // comment, and merged in by <<. All must lead to the same folder, or the data would be fetched
    // again after a mere change of style.
    for (auto const* text : {
             "geox-url: {geosite: 'https://a', asn: ''}",
             "{GEOX-URL: {geosite: 'https://a', asn: ''}, proxies: []}",
             "\"geox\\u002durl\":\n    geosite: https://a # a mirror\n    asn: ''\nproxies: []",
             "<<: {geox-url: {geosite: https://a, asn: ''}}",
         })
        EXPECT_EQ(geo_data_folder(core_keys_of_text(text).value()), a) << text;
    EXPECT_EQ(geo_data_folder(core_keys_of_text("proxies: []").value()), "shared");
    EXPECT_FALSE(core_keys_of_text("proxies: ["));
}

TEST(GeoData, ServeNoOtherConfiguration) {
    TemporaryHome home;
    home.write("core/geosite.dat", ours);
    home.write("core/cert.pem", "x");
    home.write("core/cache.db", "x");
    auto const use = [](Mapping const& config) { ASSERT_TRUE(use_geo_data(config)); };
    use({});
    EXPECT_EQ(home.read("core/geosite.dat"), ours);

    use(with_addresses("a"));
    EXPECT_EQ(home.read("core/geosite.dat"), ours);
    // Opening the stream empties the existing file and keeps its identity. Were it a hard link to
    // the shared file, that one would change too, which the check of the shared folder below would
    // show.
    std::ofstream(home / "core/geosite.dat") << theirs;  // in place, as the core does
    home.write("core/geoip.metadb", their_database);
    auto const check = prepare_home_for_check(geo_data_folder("")).take();
    EXPECT_EQ(read_bytes(check / "geosite.dat").take(), ours);
    EXPECT_EQ(read_bytes(check / "cert.pem").take(), "x");
    // The certificate comes along to the check, the cache doesn't.
    EXPECT_TRUE(is_missing(check / "cache.db"));
    std::ofstream(check / "ASN.mmdb") << our_database;
    // What a check of the shared data has fetched must not appear for the configuration in use,
    // which has other addresses.
    EXPECT_EQ(home.read("core/ASN.mmdb"), empty_geo_data("ASN.mmdb"));

    use({});
    // The database was written while "a" was in use, so the shared folder has just an empty one.
    // The ASN.mmdb from the check, however, has stayed in the shared folder.
    EXPECT_EQ(home.read("core/geoip.metadb"), empty_geo_data("geoip.metadb"));
    EXPECT_EQ(home.read("core/geosite.dat") + home.read("core/ASN.mmdb"), ours + our_database);
    // Going back to "a" brings back what was written during its use.
    use(with_addresses("a"));
    EXPECT_EQ(home.read("core/geosite.dat") + home.read("core/geoip.metadb"), theirs + their_database);
}

TEST(GeoData, MayLieWhereTheUserWantsThem) {
    TemporaryHome home;
    home.write("elsewhere/core/geosite.dat", ours);
    home.write("mine", mine);
    create_symlink("elsewhere/core", home / "core");
    // The target counts from elsewhere/core, where the link really lies, and so leads to the file
    // mine in the home.
    create_symlink("../../mine", home / "core/geoip.dat");
    ASSERT_TRUE(use_geo_data(with_addresses("a")));
    std::ofstream(home / "core/geoip.dat") << theirs;
    std::ofstream(home / "core/geosite.dat") << theirs;
    ASSERT_TRUE(use_geo_data({}));
    // Writing for "a" has not gone through the link into the user's file.
    EXPECT_EQ(home.read("core/geosite.dat") + home.read("core/geoip.dat"), ours + mine);
    EXPECT_EQ(read_bytes(prepare_home_for_check(geo_data_folder("")).take() / "geoip.dat").take(), mine);
    // The shared data still has the link and not a copy, so a change by the user takes effect at
    // once.
    home.write("mine", "newer");
    EXPECT_EQ(home.read("core/geoip.dat"), "newer");
}

TEST(GeoData, AreEmptyWhereTheCoreCouldNotUseThem) {
    TemporaryHome home;
    home.write("geo-data/shared/ASN.mmdb", "<html>");
    home.write("geo-data/shared/geosite.dat", ours);
    home.write("core/geosite.dat", "<html>");
    home.write("core/geoip.metadb", "");
    // A terabyte that takes up hardly any space on the disk, but couldn't be read into memory.
    resize_file(home / "core/geoip.metadb", std::uintmax_t(1) << 40);
    // Opening a pipe to read it would wait for a writer that never comes, so it must be recognized
    // before that.
    ASSERT_EQ(mkfifo((home / "core/geoip.dat").c_str(), 0600), 0);
    auto const shared = prepare_home_for_check(geo_data_folder("")).take();
    for (auto const* name : {"ASN.mmdb", "geoip.metadb", "geoip.dat"})
        EXPECT_EQ(read_bytes(shared / name).take(), empty_geo_data(name));
    // The damaged file from the core's folder must not replace the whole one that is already
    // shared.
    EXPECT_EQ(read_bytes(shared / "geosite.dat").take(), ours);
    EXPECT_EQ(read_bytes(shared / "ASN.mmdb.damaged").take(), "<html>") << "it may be the user's";
    // Two names of one file, as from a tool that saves space. And a link to a disk that is away.
    create_hard_link(shared / "ASN.mmdb.damaged", shared / "asn.mmdb");
    create_symlink("/nowhere/GeoIP.dat", shared / "GeoIP.dat");
    // On POSIX, renaming a file to another name of the same file does nothing and still reports
    // success. Moving a damaged file aside can't rely on that success alone.
    ASSERT_TRUE(prepare_home_for_check(geo_data_folder("")));
    EXPECT_EQ(read_bytes(find_geo_data(shared, "ASN.mmdb")).take(), empty_geo_data("ASN.mmdb"));
    EXPECT_EQ(read_bytes(find_geo_data(shared, "GeoIP.dat")).take(), empty_geo_data("geoip.dat"));
    auto const folder = geo_data_folder(write_core_yaml(with_addresses("a")));
    home.write("geo-data/" + folder + "/GeoSite.dat", "<html>");
    // The folder's own file is damaged, so the shared one takes its place.
    EXPECT_EQ(read_bytes(prepare_home_for_check(folder).take() / "geosite.dat").take(), ours);
    // At the last check of this folder there was no shared database yet. The empty one from then
    // must give way now that there is a real one.
    home.write("geo-data/shared/geoip.metadb", our_database);
    EXPECT_EQ(read_bytes(prepare_home_for_check(folder).take() / "geoip.metadb").take(), our_database);
}

TEST(GeoData, AreUsedOnceTheyAreWhole) {
    TemporaryHome home;
    for (auto const& [name, whole] : {std::pair("GeoSite.dat", ours), {"geoip.metadb", our_database}}) {
        auto const file = home / "geo-data/shared" / name;
        home.write("geo-data/shared/"s + name, whole.substr(0, whole.size() - 3));
        std::ofstream writer(file, std::ios::app);  // goes on in the same file, whatever its name is by then
        auto const shared = prepare_home_for_check(geo_data_folder("")).take();
        // Three bytes are missing, so the core gets an empty file in the meantime.
        EXPECT_EQ(look_at_geo_data(find_geo_data(shared, name)), GeoDataState::Empty) << name;
        // Without the flush, the last bytes could still wait in the stream's buffer during the
        // next check.
        writer << whole.substr(whole.size() - 3) << std::flush;
        ASSERT_TRUE(prepare_home_for_check(geo_data_folder("")));
        EXPECT_EQ(read_bytes(find_geo_data(shared, name)).take(), whole);
    }
}

// As on some network drives.
TEST(GeoData, AreSharedWhereThereAreNoLinks) {
    TemporaryHome home;
    home.write("core/geosite.dat", ours);
    // Stands where the link to the folder in use belongs, so that the link can't be made.
    create_directories(home / "geo-data/in-use");
    ASSERT_TRUE(use_geo_data(with_addresses("a")));
    home.write("geo-data/shared/ASN.mmdb", our_database);  // where users are told to put it
    // With no link to switch, the core's own folder serves for checks as well, and files put into
    // the shared folder have to reach it.
    EXPECT_EQ(prepare_home_for_check(geo_data_folder("")).take(), home / "core");
    EXPECT_EQ(home.read("core/geosite.dat") + home.read("core/ASN.mmdb"), ours + our_database);
}

TEST(GeoData, GoOnceTheyAreNoLongerUsed) {
    TemporaryHome home;
    for (auto const* host : {"a", "b", "c", "d", "e", "f", "g"})
        ASSERT_TRUE(use_geo_data(with_addresses(host)));
    auto const count = [&] {
        return std::ranges::distance(std::filesystem::directory_iterator(home / "geo-data"));
    };
    EXPECT_EQ(count(), 7);  // four beside the present ones, the shared ones and the link
    // Past the age at which unused folders go. What is created after this loop keeps its present
    // time.
    for (auto const& folder : std::filesystem::directory_iterator(home / "geo-data"))
        last_write_time(folder, std::filesystem::file_time_type::clock::now() - std::chrono::days(31));
    create_directories(home / "geo-data/photos");
    home.write("geo-data/notes.txt", "mine");
    ASSERT_TRUE(use_geo_data({}));
    // Left are shared, in-use, photos and notes.txt: the folders of all seven hosts are gone, and
    // what the user put there is not.
    EXPECT_EQ(count(), 4);
}

TEST(GeoData, AreCopiedOnceForRefusedProfiles) {
    TemporaryHome home;
    home.write("core/geosite.dat", ours);
    ASSERT_TRUE(use_geo_data(with_addresses("used")));
    for (auto const* host : {"a", "used", "b", "c"}) {
        auto const check =
            prepare_home_for_check(geo_data_folder(write_core_yaml(with_addresses(host)))).take();
        EXPECT_EQ(read_bytes(check / "geosite.dat").take(), ours);
        // An hour later the check counts as over, so the next one may clear this folder away. The
        // folder of "d" below isn't aged, and must therefore outlast the check of "e".
        last_write_time(check, std::filesystem::file_time_type::clock::now() - std::chrono::hours(1));
    }
    ASSERT_TRUE(use_geo_data(with_addresses("c")));
    (void)prepare_home_for_check(geo_data_folder(write_core_yaml(with_addresses("d")))).take();
    std::set<std::string> folders;
    for (auto const& folder : list_folder(home / "geo-data").take()) folders.insert(folder.filename());
    auto const of = [](char const* host) { return geo_data_folder(write_core_yaml(with_addresses(host))); };
    // The hosts a and b were checked but never used, so nothing of them remains. Of c, the folder
    // from its check was put to use and stays.
    EXPECT_EQ(folders, (std::set{of("used"), of("c"), of("d"), "shared"s, "in-use"s, "untried"s}));
    (void)prepare_home_for_check(of("e")).take();
    EXPECT_TRUE(exists(home / "geo-data" / of("d"))) << "its check may not have ended";
}

TEST(GeoData, AreMissedOnlyByThoseWhoNeedThemIfTheirFolderCannotBeMade) {
    TemporaryHome home;
    // A link to nowhere: the folder can neither be opened nor simply created in its place.
    create_symlink("gone", home / "geo-data");
    EXPECT_EQ(prepare_home_for_check(geo_data_folder("")).take(), home / "core");
    EXPECT_TRUE(use_geo_data({}));
    std::ofstream(home / "core/geosite.dat") << theirs;
    // Nothing may be created at the link's target, such as on a disk that is just not connected.
    EXPECT_TRUE(is_missing(home / "gone"));
    // Those who do need the folder are told the reason, with the link and its target.
    EXPECT_EQ(make_geo_data_folder().failure().full(),
              fmt::format("{} is a link to gone, which doesn't exist", (home / "geo-data").native()));
    create_directories(home / "gone");
    home.write("gone/shared/geosite.dat", ours);
    // Once the target is there, the shared file wins over the one written in the core's folder
    // meanwhile.
    EXPECT_TRUE(use_geo_data({}));
    EXPECT_EQ(home.read("core/geosite.dat"), ours);
}

}  // namespace
}  // namespace tolmo
