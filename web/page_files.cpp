/*
 * Looks up a requested path among the files carried in the program and unpacks the match anew on
 * each call.
 */
#include "web/page_files.h"

#include <algorithm>

#include <zlib.h>

namespace tolmo {

namespace {
std::string unpack(CarriedFile const& file) {
    std::string content(file.size, '\0');
    z_stream stream{};
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(file.packed.data()));
    stream.avail_in = static_cast<uInt>(file.packed.size());
    stream.next_out = reinterpret_cast<Bytef*>(content.data());
    stream.avail_out = static_cast<uInt>(content.size());
    // Added to the window bits, 16 makes zlib expect a gzip header and trailer.
    constexpr int gzip = 16;
    inflateInit2(&stream, MAX_WBITS + gzip);
    inflate(&stream, Z_FINISH);
    inflateEnd(&stream);
    return content;
}
}  // namespace

std::optional<PageFile> page_file(std::string_view path) {
    // Only the last segment counts: "/a.b/profiles" has no dot after its final slash and gives the
    // index.
    if (path.substr(path.rfind('/') + 1).find('.') == path.npos) path = "/index.html";
    auto files = carried_files();
    auto found = std::ranges::find(files, path, &CarriedFile::path);
    if (found == files.end()) return std::nullopt;
    return PageFile{std::string(found->type), unpack(*found)};
}

}  // namespace tolmo
