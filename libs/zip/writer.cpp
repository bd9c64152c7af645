/*
 * Writes an archive from front to back without ever seeking. add() delivers an entry's local
 * header and content at once and collects its central header in memory; finish() delivers that
 * directory and the end record, so it has to come last. written_ is the next local header's offset
 * and, in the end, the directory's start.
 */
#include "zip/writer.h"

#include <ctime>

#include <sys/stat.h>

#include "zip/format.h"

namespace tolmo::zip {

namespace {

constexpr std::uint16_t version = 20;  // 2.0
constexpr std::uint16_t name_is_utf8 = 1 << 11;
constexpr std::uint16_t stored = 0;
constexpr std::uint32_t dos_folder = 0x10;

template <std::size_t size>
void put(std::string& record, std::uint64_t number) {
    // Lowest byte first: 0x0314 becomes 14 03.
    for (std::size_t byte = 0; byte < size; ++byte) record += static_cast<char>(number >> 8 * byte);
}

// The date in the upper half, the time in the lower.
std::uint32_t dos_time_now() {
    auto now = std::time(nullptr);
    std::tm utc{};
    gmtime_r(&now, &utc);
    // Years count from 1980, where tm_year counts from 1900, so 2024 is 124 - 80 = 44. Seconds are
    // halved to fit 5 bits.
    return std::max(utc.tm_year - 80, 0) << 25 | (utc.tm_mon + 1) << 21 | utc.tm_mday << 16 |
           utc.tm_hour << 11 | utc.tm_min << 5 | utc.tm_sec / 2;
}

Failure too_large() { return fail("too much for a ZIP archive"); }

}  // namespace

Writer::Writer(ByteSink output) : output_(std::move(output)), dos_time_(dos_time_now()) {}

Result<> Writer::add(std::string_view name, std::string_view content) {
    std::string fields;  // which both headers have
    put<2>(fields, version);
    put<2>(fields, name_is_utf8);
    put<2>(fields, stored);
    put<4>(fields, dos_time_);
    put<4>(fields, update_crc(0, content));
    put<4>(fields, content.size());  // packed
    put<4>(fields, content.size());
    put<2>(fields, name.size());
    put<2>(fields, 0);  // no extra field

    auto local_header = fmt::format("{}{}{}", local_header_mark, fields, name);
    auto const end = written_ + local_header.size() + content.size();
    // The sizes in the fields may have been cut to 32 bits by now, but nothing has been delivered
    // yet.
    if (end >= see_zip64 || entries_ == 0xFFFE || name.size() > 0xFFFF) return too_large();
    TRY(output_(local_header));
    TRY(output_(content));

    auto& central = central_directory_;
    central += central_header_mark;
    put<2>(central, made_on_unix << 8 | version);
    central += fields;
    put<6>(central, 0);  // no comment, first disk, no internal attributes
    put<4>(central, name.ends_with('/') ? (S_IFDIR | 0700u) << 16 | dos_folder : (S_IFREG | 0600u) << 16);
    // Still the offset of this entry's local header, so written_ may move on only afterwards.
    put<4>(central, written_);
    central += name;

    written_ = end;
    ++entries_;
    return {};
}

Result<> Writer::finish() {
    std::string end(end_record_mark);
    put<4>(end, 0);  // one disk
    put<2>(end, entries_);
    put<2>(end, entries_);
    put<4>(end, central_directory_.size());
    put<4>(end, written_);
    put<2>(end, 0);  // no comment
    TRY(output_(central_directory_));
    return output_(end);
}

}  // namespace tolmo::zip
