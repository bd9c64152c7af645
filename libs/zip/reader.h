// Reads ZIP archives from anywhere: stored, deflate, bzip2 and xz entries, and ZIP64.
//
//     auto archive = TRY(zip::Reader::open(file));
//     for (auto const& entry : archive.entries())
//         if (entry.kind == zip::Entry::Kind::file) TRY(archive.extract(entry, sink));
//
// An archive that is cut short can't be opened. Damage in an entry shows only at the end of extract(), so
// its bytes must not be trusted before that has succeeded. Names are as they stand: see path_inside().
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/file_writing.h"

namespace tolmo::zip {

struct Entry {
    enum class Kind { file, folder, special };  // special: a link, a device and the like

    std::string name;
    Kind kind;
    bool is_encrypted;
    std::uint64_t size;  // unpacked; extract() never delivers more
    std::uint32_t crc;
    std::uint64_t offset;  // of its local header
};

class Reader {
public:
    static Result<Reader> open(std::filesystem::path const& file);
    // The bytes must outlive the reader.
    static Result<Reader> in_memory(std::string_view bytes);

    // In the order of the central directory.
    std::vector<Entry> const& entries() const { return entries_; }
    Result<> extract(Entry const& entry, ByteSink const& sink) const;

private:
    Reader() = default;
    Result<> read_central_directory();
    Result<> check_local_header(Entry const& entry) const;
    Result<> unpack(Entry const& entry, ByteSink const& sink) const;
    // Exactly that many bytes.
    Result<std::string> read(std::uint64_t offset, std::uint64_t size) const;

    Descriptor file_;
    std::string_view memory_;  // without a file
    std::uint64_t size_ = 0;
    std::vector<Entry> entries_;
};

// Whether the bytes begin as an archive does.
bool looks_like_zip(std::string_view bytes);

}  // namespace tolmo::zip
