// No archive delivers more than it announces, and what can be read comes back from our own writer.
#include "base/files.h"
#include "base/folder.h"
#include "tests/support/fuzz.h"
#include "tests/support/shell_script.h"
#include "tests/support/temporary_folder.h"
#include "zip/gzip.h"
#include "zip/reader.h"
#include "zip/writer.h"

namespace tolmo::fuzz {

using namespace zip;

namespace {

ByteSink append_to(std::string& bytes) {
    return [&](std::string_view piece) -> Result<> {
        // The limit is checked before appending, so the string can pass 1 MiB by one piece, and
        // the next is refused.
        if (bytes.size() > 1 << 20) return fail("enough");
        bytes += piece;
        return {};
    };
}

void expect_to_come_back(std::string const& name, std::string const& content) {
    std::string packed, unpacked;
    Writer writer(append_to(packed));
    // A refusal is no finding. Content that brings the archive past 1 MiB, for example, makes
    // append_to() refuse the directory in finish().
    if (!writer.add(name, content) || !writer.finish()) return;
    auto archive = Reader::in_memory(packed);
    expect(archive && archive->entries().size() == 1, "our own archive is unreadable");
    expect(archive->entries()[0].name == name, "the name differs");
    expect(archive->extract(archive->entries()[0], append_to(unpacked)) && unpacked == content,
           "the content differs");
}

}  // namespace

// libarchive's code gives the fuzzer no guidance, so the tools supply the forms that our writer lacks.
std::vector<std::string> seeds() {
    TemporaryFolder const folder;
    // Piping the archive keeps zip from going back to fill in the local header, so sizes and
    // checksum follow the content. The gzip file is named .zip only so that the loop below picks
    // it up.
    sh(folder.path(), R"(
        mkdir d; seq 100 > d/a; touch 清; ln -s a d/link
        zip -qry deflated d 清; zip -q0 -fz zip64 d/a; zip -q - d/a | cat > streamed.zip
        zip -qP x encrypted d/a; gzip < d/a > gzip.zip
        $(command -v 7zz || echo 7z) a -tzip -mm=bzip2 bzip2.zip d/a)");
    std::vector<std::string> seeds;
    for (auto const& file : list_folder(folder.path()).take())
        if (file.extension() == ".zip") seeds.push_back(read_bytes(file).take());
    return seeds;
}

void check(std::string_view bytes) {
    // Whether it succeeds doesn't matter here. The same bytes then go to the ZIP reader too, which
    // looks for the archive's end and not its beginning.
    if (std::string content; looks_like_gzip(bytes)) (void)gunzip(bytes, append_to(content)).ok();
    auto const archive = Reader::in_memory(bytes);
    if (!archive) return;
    for (auto const& entry : archive->entries()) {
        std::string content;
        bool const is_whole = archive->extract(entry, append_to(content)).ok();
        // A failed extraction may have delivered a part, but never more than announced.
        expect(is_whole ? content.size() == entry.size : content.size() <= entry.size, "wrong size");
        if (is_whole && entry.kind == Entry::Kind::file) expect_to_come_back(entry.name, content);
    }
}

}  // namespace tolmo::fuzz
