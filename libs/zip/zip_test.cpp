/*
 * Checks the writer against unzip, the reader against archives from zip and 7z, and both against
 * each other with damaged bytes. pack() and unpack() turn a map of names and contents into an
 * archive and back, so that most tests come down to comparing two maps.
 */
#include <fstream>
#include <map>

#include <gmock/gmock.h>

#include "base/files.h"
#include "tests/support/shell_script.h"
#include "tests/support/temporary_folder.h"
#include "zip/gzip.h"
#include "zip/reader.h"
#include "zip/writer.h"

namespace tolmo::zip {
namespace {

using testing::HasSubstr;
using Files = std::map<std::string, std::string>;

ByteSink append_to(std::string& bytes) {
    // The string is held by reference and has to outlive the sink.
    return [&](std::string_view piece) { return bytes += piece, Result<>(); };
}

std::string pack(Files const& files) {
    std::string bytes;
    Writer archive(append_to(bytes));
    for (auto const& [name, content] : files) EXPECT_TRUE(archive.add(name, content));
    EXPECT_TRUE(archive.finish());
    return bytes;
}

// Takes the unchecked result of opening, so that a failure there and one in an entry reach the
// test in the same way. files[entry.name] creates the item even if no bytes come, so folders and
// empty files are compared too.
Result<Files> unpack(Result<Reader> opened) {
    auto archive = TRY(std::move(opened));
    Files files;
    for (auto const& entry : archive.entries()) TRY(archive.extract(entry, append_to(files[entry.name])));
    return files;
}

TEST(Zip, UnzipReadsWhatIsWritten) {
    TemporaryFolder folder;
    std::ofstream(folder.path() / "a.zip") << pack({{"d/", ""}, {"d/香.yaml", "text"}, {"empty", ""}});
    // The text has no line break, so the folder's mode follows it directly.
    EXPECT_EQ(sh(folder.path(), "unzip -q a.zip; cat d/香.yaml empty; stat -c ' %a' d d/*"),
              "text 700\n 600\n");
}

TEST(Zip, ReadsWhatOtherToolsPack) {
    TemporaryFolder folder;
    sh(folder.path(), "mkdir d; seq 100000 > d/香; : > empty");
    Files const files{{"d/", ""}, {"d/香", read_bytes(folder.path() / "d/香").take()}, {"empty", ""}};
    for (std::string command :
         {"zip -r a.zip d empty", "zip -r -Z bzip2 a.zip d empty", "zip -r -fz a.zip d empty",
          "zip -r - d empty | cat > a.zip", "zip -r0 - d empty | cat > a.zip",
          "echo comment | zip -rz a.zip d empty", "$zip7 a -tzip a.zip d empty",
          "$zip7 a -tzip -mm=XZ a.zip d empty", "$zip7 a -tzip -mm=BZip2 a.zip d empty"}) {
        // The old archive has to go first, because zip and 7z would add to it.
        sh(folder.path(), "zip7=$(command -v 7zz || echo 7z); rm -f a.zip; " + command);  // 7zz on Debian 12
        auto read = unpack(Reader::open(folder.path() / "a.zip"));
        ASSERT_TRUE(read) << command << ": " << read.failure().full();
        EXPECT_TRUE(*read == files) << command;
    }
}

TEST(Zip, TellsLinksAndEncryption) {
    TemporaryFolder folder;
    sh(folder.path(), "ln -s /etc/passwd link; zip -y link.zip link; echo x > f; zip -P secret locked.zip f");
    EXPECT_EQ(Reader::open(folder.path() / "link.zip")->entries().at(0).kind, Entry::Kind::special);
    // Names and sizes aren't encrypted, so the archive opens and only extract() fails.
    EXPECT_THAT(unpack(Reader::open(folder.path() / "locked.zip")).failure().full(), HasSubstr("encrypted"));
}

TEST(Zip, NoCutOrFlippedBitYieldsOtherFiles) {
    Files const files{{"d/", ""}, {"d/a", "first"}, {"b", "second"}};
    auto const whole = pack(files);
    for (std::size_t at = 0; at < whole.size(); ++at) {
        // Every shorter length must fail to open, from 0 up to one byte less than the whole.
        EXPECT_FALSE(Reader::in_memory(std::string_view(whole).substr(0, at))) << at;
        for (int bit = 0; bit < 8; ++bit) {
            auto flipped = whole;
            flipped[at] ^= 1 << bit;
            auto read = unpack(Reader::in_memory(flipped));
            // Some bits, such as those of the time, change nothing that is compared, so success is
            // allowed if the files are the same.
            EXPECT_TRUE(!read || *read == files) << "byte " << at << ", bit " << bit;
        }
    }
}

TEST(Gzip, UnpacksOnlyWhatIsWhole) {
    TemporaryFolder folder;
    // The text has 588,895 bytes, more than two of gunzip's 256 KiB pieces, so its loop has to run
    // several times.
    auto const text = sh(folder.path(), "seq 100000 > f; gzip -k f; cat f");
    auto const packed = read_bytes(folder.path() / "f.gz").take();
    std::string unpacked;
    ASSERT_TRUE(gunzip(packed, append_to(unpacked)));
    EXPECT_TRUE(unpacked == text);

    auto wrong_checksum = packed;
    // A gzip file ends with 4 bytes of checksum and 4 of length, so the sixth byte from the end
    // belongs to the checksum.
    wrong_checksum[packed.size() - 6] ^= 1;
    for (auto const& broken : {wrong_checksum, packed.substr(0, packed.size() - 1), packed + "x"})
        EXPECT_FALSE(gunzip(broken, append_to(unpacked)));
}

}  // namespace
}  // namespace tolmo::zip
