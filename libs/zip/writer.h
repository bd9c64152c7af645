// Writes a ZIP archive of stored (uncompressed) entries, without ZIP64: less than 4 GiB and 65,535 entries.
//
//     zip::Writer archive([&](std::string_view bytes) { return write_all(file.get(), bytes); });
//     TRY(archive.add("profiles/", ""));             // a name that ends in "/" is a folder
//     TRY(archive.add("profiles/a.yaml", content));
//     TRY(archive.finish());
//
// Entries carry the moment of the writer's construction, in UTC, and unpack for their owner alone.
#pragma once

#include <cstdint>
#include <string>

#include "base/file_writing.h"

namespace tolmo::zip {

class Writer {
public:
    explicit Writer(ByteSink output);

    // The name is UTF-8.
    Result<> add(std::string_view name, std::string_view content);
    Result<> finish();

private:
    ByteSink const output_;
    std::uint32_t dos_time_;
    std::uint64_t written_ = 0;
    std::uint16_t entries_ = 0;
    std::string central_directory_;
};

}  // namespace tolmo::zip
