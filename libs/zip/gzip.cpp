/*
 * Inflates one gzip stream held in memory and hands it to the sink in pieces of at most 256 KiB.
 * zlib compares the checksum at the stream's end, so the loop runs to Z_STREAM_END before anything
 * counts as success.
 */
#include "zip/gzip.h"

#include <limits>
#include <memory>

#include <zlib.h>

namespace tolmo::zip {

bool looks_like_gzip(std::string_view bytes) { return bytes.starts_with("\x1f\x8b"); }

Result<> gunzip(std::string_view bytes, ByteSink const& sink) {
    constexpr int with_gzip_header = 16;
    if (bytes.size() > std::numeric_limits<uInt>::max()) return fail("the gzip file is too large");
    z_stream stream{.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(bytes.data())),
                    .avail_in = static_cast<uInt>(bytes.size())};
    if (inflateInit2(&stream, MAX_WBITS + with_gzip_header) != Z_OK) throw std::bad_alloc();
    std::unique_ptr<z_stream, decltype(&inflateEnd)> cleanup(&stream, inflateEnd);

    std::string piece(256 << 10, '\0');
    for (int status = Z_OK; status != Z_STREAM_END;) {
        stream.next_out = reinterpret_cast<Bytef*>(piece.data());
        stream.avail_out = piece.size();
        status = inflate(&stream, Z_NO_FLUSH);
        // Once the input is used up early, inflate can make no progress and returns Z_BUF_ERROR
        // without a message.
        if (status != Z_OK && status != Z_STREAM_END)
            return fail("invalid gzip file: {}", stream.msg ? stream.msg : "it is cut short");
        TRY(sink({piece.data(), piece.size() - stream.avail_out}));
    }
    // A second gzip stream joined to the first is refused here too.
    if (stream.avail_in != 0) return fail("invalid gzip file: there is more after its end");
    return {};
}

}  // namespace tolmo::zip
