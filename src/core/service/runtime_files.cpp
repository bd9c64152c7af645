/*
 * Copies a file from the service chunk by chunk into a staging file, using the count of bytes
 * received so far as the next offset. Each chunk also carries the file's length and time, and the
 * copy counts only if both stay the same up to a last request at the end. Otherwise the result is
 * NotReady, and the staging file may hold a part that the caller must not use.
 */
#include "core/service/runtime_files.h"

#include "base/hex.h"
#include "core/service/ask_service.h"

namespace tolmo {

namespace {

// A time in the future counts as being written too, and testing for it first keeps the unsigned
// subtraction from wrapping.
bool is_being_written(runtime_file::Chunk const& chunk) {
    if (!chunk.mtime_ns) return false;
    Duration const since_1970 = std::chrono::system_clock::now().time_since_epoch();
    auto const now = static_cast<std::uint64_t>(std::max<std::int64_t>(since_1970.count(), 0));
    return *chunk.mtime_ns > now || now - *chunk.mtime_ns < runtime_file_settle_ns;
}

}  // namespace

Result<RuntimeFileFetch> RuntimeFiles::fetch_runtime_file_chunk(RuntimeFileRequest request,
                                                                Wait const& wait) const {
    auto reply =
        TRY(ask_service(client, routes::runtime_file, credentials, &session, std::move(request), wait));
    if (is_session_ended(reply.code)) return RuntimeFileFetch{.session_ended = true};
    if (reply.code != 0) return Failure(reply.message);
    if (!reply.data) return fail("服务未返回运行时文件");
    if (auto* chunk = std::get_if<runtime_file::Chunk>(&*reply.data))
        return RuntimeFileFetch{std::move(*chunk)};
    return RuntimeFileFetch{};
}

Result<RuntimeFileCopy> RuntimeFiles::decode_runtime_file_chunk(std::string const& destination,
                                                                StagingFile& staging,
                                                                Wait const& wait) const {
    using enum RuntimeFileCopy::Outcome;
    RuntimeFileCopy copy{Copied};
    // The last request, at the file's end, only confirms that the file hasn't changed.
    for (std::uint64_t received = 0; received <= copy.len;) {
        auto const [chunk, session_ended] = TRY(fetch_runtime_file_chunk({destination, received}, wait));
        if (session_ended) return RuntimeFileCopy{SessionEnded};
        if (!chunk || chunk->len == 0 || is_being_written(*chunk)) break;
        // Until this first reply len is 0, which lets the loop begin. A file of 3 bytes that comes
        // as 2 and 1 is asked for at offsets 0, 2 and 3.
        if (received == 0) copy = {Copied, chunk->len, chunk->mtime_ns};
        if (chunk->len != copy.len || chunk->mtime_ns != copy.mtime_ns) break;
        if (received == copy.len) {
            TRY(staging.close());
            if (copy.mtime_ns) TRY(staging.set_modification_time(*copy.mtime_ns));
            return copy;
        }
        auto const bytes = TRY(from_hex(chunk->hex).context("服务返回了无效的运行时文件"));
        // Without this the loop would ask for the same offset again and again.
        if (bytes.empty()) return fail("the service returned an empty chunk before the end of the file");
        TRY(staging.write(bytes));
        received += bytes.size();
    }
    return RuntimeFileCopy{NotReady};
}

}  // namespace tolmo
