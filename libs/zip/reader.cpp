// libarchive only unpacks single entries here. Left to itself it lists them by their offset, and takes an
// archive without its end for a shorter one.
#include "zip/reader.h"

#include <archive.h>
#include <fcntl.h>
#include <sys/stat.h>

#include "base/little_endian.h"
#include "base/system_error.h"
#include "base/utf8.h"
#include "zip/format.h"

namespace tolmo::zip {

namespace {

constexpr std::size_t local_header_size = 30, central_header_size = 46, end_record_size = 22;
// The locator stands directly before the end record and says where the ZIP64 end record begins.
constexpr std::size_t zip64_locator_size = 20, zip64_end_record_size = 56;
constexpr std::size_t longest_comment = 0xFFFF;
// The whole directory is held in memory, so its announced size is held to this before it is read.
constexpr std::size_t largest_directory = 16 << 20;
constexpr std::size_t piece_size = 128 << 10;

Failure invalid(std::string_view why) { return fail("invalid ZIP archive: {}", why); }

// The caller has checked that the record is long enough.
template <std::size_t size>
std::uint64_t number_at(std::string_view record, std::size_t offset) {
    return little_endian(record.substr(offset, size));
}

// The end record is followed by its comment and nothing else.
std::optional<std::size_t> find_end_record(std::string_view tail) {
    // The comment may contain the mark as well, so a find counts only if the comment length stored
    // with it reaches exactly to the end of the tail. In a tail of 30 bytes, a mark at 4 needs a
    // comment of 4 bytes: 4 + 22 + 4 = 30.
    for (auto at = tail.rfind(end_record_mark); at != tail.npos; at = tail.rfind(end_record_mark, at - 1)) {
        if (at + end_record_size <= tail.size() &&
            at + end_record_size + number_at<2>(tail, at + 20) == tail.size())
            return at;
        // From 0, at - 1 would wrap around to npos, and rfind would find the same mark again
        // without end.
        if (at == 0) break;
    }
    return std::nullopt;
}

// The content of the ZIP64 field among an entry's extra fields; empty without one.
std::string_view zip64_field(std::string_view extra) {
    // Each field is a 2-byte id, a 2-byte size and the content. substr() cuts a size that reaches
    // too far down to what is there, so remove_prefix() stays in range, and every round takes off
    // at least 4 bytes.
    while (extra.size() >= 4) {
        auto content = extra.substr(4, number_at<2>(extra, 2));
        if (number_at<2>(extra, 0) == 1) return content;
        extra.remove_prefix(4 + content.size());
    }
    return {};
}

Entry::Kind kind_of(std::string_view header, std::string_view name) {
    // Byte 5 names the system that made the entry. For another system than Unix, or a mode without
    // a type, the name alone decides. It also decides between file and folder when the mode does
    // give one of these.
    auto type = header[5] == made_on_unix ? number_at<2>(header, 40) & S_IFMT : 0;
    if (type != 0 && type != S_IFREG && type != S_IFDIR) return Entry::Kind::special;
    return name.ends_with('/') || name.ends_with('\\') ? Entry::Kind::folder : Entry::Kind::file;
}

// Takes the next entry off the central directory.
Result<Entry> take_entry(std::string_view& directory) {
    auto const header = directory;
    // This must come before any number is read, since number_at() doesn't check the length.
    if (header.size() < central_header_size || !header.starts_with(central_header_mark))
        return invalid("its central directory is damaged");
    auto const name_size = number_at<2>(header, 28), extra_size = number_at<2>(header, 30);
    // Three 16-bit lengths and 46 can't overflow here. The sum is checked before the directory
    // moves on, so the name and the extra fields below lie wholly within the header.
    auto const header_size = central_header_size + name_size + extra_size + number_at<2>(header, 32);
    if (header.size() < header_size) return invalid("its central directory is damaged");
    directory.remove_prefix(header_size);

    auto name = header.substr(central_header_size, name_size);
    auto size = number_at<4>(header, 24), packed_size = number_at<4>(header, 20),
         offset = number_at<4>(header, 42);
    auto wide = zip64_field(header.substr(central_header_size + name_size, extra_size));
    // The ZIP64 field holds only those values whose 32-bit field is all ones, in this order. If
    // size and offset are marked but packed_size is 100, its first 8 bytes are the size and the
    // next 8 the offset. packed_size isn't kept, but has to be stepped over to reach the offset.
    for (auto* field : {&size, &packed_size, &offset}) {
        if (*field != see_zip64) continue;
        if (wide.size() < 8) return invalid("a ZIP64 field is missing");
        *field = number_at<8>(wide, 0);
        wide.remove_prefix(8);
    }
    return Entry{.name = std::string(name),
                 .kind = kind_of(header, name),
                 .is_encrypted = (number_at<2>(header, 8) & 1) != 0,
                 .size = size,
                 .crc = static_cast<std::uint32_t>(number_at<4>(header, 16)),
                 .offset = offset};
}

}  // namespace

Result<Reader> Reader::open(std::filesystem::path const& file) {
    Reader reader;
    reader.file_ = Descriptor(::open(file.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));  // a pipe would block
    struct stat status{};
    if (!reader.file_ || fstat(reader.file_.get(), &status) != 0) return SystemError();
    // A folder can be opened for reading without an error, so it has to be refused by its type.
    if (S_ISDIR(status.st_mode)) return SystemError{EISDIR};
    reader.size_ = status.st_size;
    TRY(reader.read_central_directory());
    return reader;
}

Result<Reader> Reader::in_memory(std::string_view bytes) {
    Reader reader;
    reader.memory_ = bytes;
    reader.size_ = bytes.size();
    TRY(reader.read_central_directory());
    return reader;
}

Result<std::string> Reader::read(std::uint64_t offset, std::uint64_t size) const {
    // Written as a subtraction because offset + size could wrap around. With 100 bytes in the
    // archive, offset 90 and size 20 fail, as 20 > 10. Passing this also bounds the allocation
    // below by the archive's size.
    if (offset > size_ || size > size_ - offset) return invalid("it is cut short");
    if (!file_) return std::string(memory_.substr(offset, size));
    std::string bytes(size, '\0');
    for (std::size_t done = 0; done < size;) {
        // pread may deliver less than asked for, so the loop goes on from there. It leaves the
        // file position alone, so reads don't depend on each other.
        auto count = TEMP_FAILURE_RETRY(pread(file_.get(), bytes.data() + done, size - done, offset + done));
        if (count < 0) return SystemError();
        // The file has become shorter since it was opened. Without this the loop would never end.
        if (count == 0) return invalid("it is cut short");
        done += count;
    }
    return bytes;
}

Result<> Reader::read_central_directory() {
    // Room for the longest comment, the end record and the locator before it: 65,535 + 22 + 20 =
    // 65,577 bytes. A smaller archive is read whole.
    auto const tail_size = std::min(size_, zip64_locator_size + end_record_size + longest_comment);
    auto const tail = TRY(read(size_ - tail_size, tail_size));
    auto const end = find_end_record(tail);
    if (!end) return invalid("it has no central directory");

    auto count = number_at<2>(tail, *end + 10);
    auto size = number_at<4>(tail, *end + 12), start = number_at<4>(tail, *end + 16);
    // The end record's place in the archive, not in the tail. With 70,000 bytes and no comment,
    // the tail begins at 4,423 and *end is 65,555, which gives 69,978.
    auto directory_end = size_ - tail_size + *end;
    // With a locator, the directory has to end at the ZIP64 end record instead, and that record's
    // wider numbers replace all three from the end record.
    if (*end >= zip64_locator_size && tail.substr(*end - zip64_locator_size, 4) == "PK\6\7") {
        directory_end = number_at<8>(tail, *end - zip64_locator_size + 8);
        auto record = TRY(read(directory_end, zip64_end_record_size));
        if (!record.starts_with("PK\6\6")) return invalid("its ZIP64 end record is damaged");
        count = number_at<8>(record, 32);
        size = number_at<8>(record, 40);
        start = number_at<8>(record, 48);
    }
    if (size > largest_directory) return invalid("its central directory is too large");
    // No gap or overlap is accepted between the directory and the record that follows it. If that
    // begins at 978, a start of 900 needs a size of 78.
    if (start + size != directory_end) return invalid("its central directory is out of place");

    auto const directory = TRY(read(start, size));
    // Each entry takes at least 46 bytes off, so the loop ends. Entries copy their names and don't
    // need the buffer afterwards.
    for (std::string_view rest = directory; !rest.empty();) entries_.push_back(TRY(take_entry(rest)));
    if (entries_.size() != count) return invalid("entries are missing");
    return {};
}

Result<> Reader::extract(Entry const& entry, ByteSink const& sink) const {
    if (entry.is_encrypted) return fail("\"{}\" is encrypted", repair_utf8(entry.name));
    TRY(check_local_header(entry));
    return unpack(entry, sink);
}

// No checksum covers a name, but it stands in the archive twice.
Result<> Reader::check_local_header(Entry const& entry) const {
    auto header = TRY(read(entry.offset, local_header_size + entry.name.size()));
    // The name comes last in what was read, since extra fields follow it in the archive. The
    // length is compared too, or a local name "ab" would pass for "a".
    if (!header.starts_with(local_header_mark) || number_at<2>(header, 26) != entry.name.size() ||
        !header.ends_with(entry.name))
        return invalid(fmt::format("the header of \"{}\" is damaged", repair_utf8(entry.name)));
    return {};
}

Result<> Reader::unpack(Entry const& entry, ByteSink const& sink) const {
    // What the callback needs goes through libarchive's data pointer, as a C callback can't
    // capture. The piece is kept here because libarchive goes on reading from it until it asks for
    // the next.
    struct Input {
        Reader const& reader;
        std::uint64_t offset;
        Result<std::string> piece{};
    } input{*this, entry.offset};
    auto read_piece = [](archive*, void* data, void const** bytes) -> la_ssize_t {
        auto& [reader, offset, piece] = *static_cast<Input*>(data);
        // The offset never passes size_: check_local_header() has read beyond the entry's start,
        // and each piece ends within the archive. At the very end this reads 0 bytes, which tells
        // libarchive that the input is over.
        piece = reader.read(offset, std::min(piece_size, reader.size_ - offset));
        if (!piece) return ARCHIVE_FATAL;
        offset += piece->size();
        *bytes = piece->data();
        return piece->size();
    };

    std::unique_ptr<archive, decltype(&archive_read_free)> stream(archive_read_new(), archive_read_free);
    if (!stream) throw std::bad_alloc();
    auto damaged = [&](char const* why) {
        // A failed read is the cause of whatever libarchive reports after it, so it goes first.
        if (!input.piece) return input.piece.failure();
        return invalid(
            repair_utf8(fmt::format("\"{}\" is damaged: {}", entry.name, why ? why : "unreadable")));
    };

    // This reader goes by local headers and never seeks, so the entry at input.offset is the first
    // that it meets.
    archive_read_support_format_zip_streamable(stream.get());
    archive_entry* header = nullptr;
    // A header's warning is about the name, which the locale may be unable to show.
    if (archive_read_open(stream.get(), &input, nullptr, read_piece, nullptr) != ARCHIVE_OK ||
        archive_read_next_header(stream.get(), &header) < ARCHIVE_WARN || !header)
        return damaged(archive_error_string(stream.get()));

    std::uint64_t size = 0;
    std::uint32_t crc = 0;
    for (;;) {
        void const* bytes = nullptr;
        std::size_t count = 0;
        la_int64_t position = 0;
        auto status = archive_read_data_block(stream.get(), &bytes, &count, &position);
        if (status == ARCHIVE_EOF) break;
        if (status != ARCHIVE_OK) return damaged(archive_error_string(stream.get()));
        // Checked before the piece goes to the sink. If 5 bytes are announced and pieces of 4 and
        // 2 come, the sink gets only the first 4.
        if ((size += count) > entry.size) return damaged("it is longer than announced");
        std::string_view piece(static_cast<char const*>(bytes), count);
        crc = update_crc(crc, piece);
        TRY(sink(piece));
    }
    // Both numbers are those of the central directory. An entry that ends too early is caught here
    // as well.
    if (size != entry.size || crc != entry.crc) return damaged("wrong checksum");
    return {};
}

bool looks_like_zip(std::string_view bytes) {
    // An archive without entries has no local header and begins with its end record.
    return bytes.starts_with(local_header_mark) || bytes.starts_with(end_record_mark);
}

}  // namespace tolmo::zip
