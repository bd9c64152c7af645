// A file that is written beside its destination and replaces it only when it is complete.
//
//     auto staging = TRY(StagingFile::create(destination));
//     TRY(staging.write(bytes));
//     TRY(staging.close());
//     TRY(staging.replace_destination());     // or else it is removed with the object
#pragma once

#include <filesystem>

#include "base/descriptor.h"
#include "base/failure.h"

namespace tolmo {

class StagingFile {
public:
    // Creates the destination's folder if it is missing, and removes staging files that killed runs have left.
    static Result<StagingFile> create(std::filesystem::path const& destination);
    StagingFile(StagingFile&& other) noexcept;
    StagingFile& operator=(StagingFile&&) = delete;
    ~StagingFile();

    std::filesystem::path const& path() const { return path_; }
    std::filesystem::path const& destination() const { return destination_; }

    Result<> write(std::string_view bytes);
    Result<> close();

    // These are for a closed file.
    Result<> set_modification_time(std::uint64_t nanoseconds_since_1970) const;
    bool equals_destination() const;
    Result<> replace_destination();

private:
    StagingFile(std::filesystem::path path, std::filesystem::path destination, Descriptor file)
        : path_(std::move(path)), destination_(std::move(destination)), file_(std::move(file)) {}

    std::filesystem::path path_;  // empty once the file has its final name
    std::filesystem::path destination_;
    Descriptor file_;
};

}  // namespace tolmo
