// No archive delivers more than it announces, and what can be read comes back from our own writer.
// Begin with a few archives made by `zip` and `7zz`: libarchive's code gives the fuzzer no guidance.
#include "tests/support/fuzz.h"
#include "zip/gzip.h"
#include "zip/reader.h"
#include "zip/writer.h"

namespace tolmo::zip {
namespace {

ByteSink append_to(std::string& bytes) {
    return [&](std::string_view piece) -> Result<> {
        if (bytes.size() > 1 << 20) return fail("enough");
        bytes += piece;
        return {};
    };
}

void expect_to_come_back(std::string const& name, std::string const& content) {
    std::string packed, unpacked;
    Writer writer(append_to(packed));
    if (!writer.add(name, content) || !writer.finish()) return;
    auto archive = Reader::in_memory(packed);
    expect(archive && archive->entries().size() == 1, "our own archive is unreadable");
    expect(archive->entries()[0].name == name, "the name differs");
    expect(archive->extract(archive->entries()[0], append_to(unpacked)) && unpacked == content,
           "the content differs");
}

}  // namespace
}  // namespace tolmo::zip

extern "C" int LLVMFuzzerTestOneInput(char const* data, std::size_t size) {
    using namespace tolmo::zip;
    std::string_view const bytes(data, size);
    if (std::string content; looks_like_gzip(bytes)) (void)gunzip(bytes, append_to(content)).ok();
    auto const archive = Reader::in_memory(bytes);
    if (!archive) return 0;
    for (auto const& entry : archive->entries()) {
        std::string content;
        bool const is_whole = archive->extract(entry, append_to(content)).ok();
        tolmo::expect(is_whole ? content.size() == entry.size : content.size() <= entry.size, "wrong size");
        if (is_whole && entry.kind == Entry::Kind::file) expect_to_come_back(entry.name, content);
    }
    return 0;
}
