/*
 * Writes a file under a temporary name in its destination's folder and renames it into place.
 * While `path_` isn't empty the object owns that file and its destructor unlinks it, so a run that
 * stops halfway leaves the destination as it was. The order is write, close, then if wanted the
 * time and the comparison, and last replace_destination(), which gives up the temporary name.
 */
#include "core/service/staging_file.h"

#include <algorithm>
#include <atomic>
#include <fstream>

#include <fcntl.h>
#include <sys/stat.h>

#include "base/file_writing.h"
#include "base/files.h"
#include "base/folder.h"
#include "base/system_error.h"
#include "platform/folders.h"

namespace tolmo {

namespace fs = std::filesystem;

namespace {

// Removes what killed runs have left. Files with this process's number may be in use.
void remove_leftovers(fs::path const& folder, std::string const& prefix) {
    // The dash after the number matters: process 42 spares ".a.sync-42-0.tmp" but still removes
    // ".a.sync-421-0.tmp".
    auto const own = fmt::format("{}{}-", prefix, getpid());
    for (auto const& file : list_folder(folder).value_or({}))
        if (auto const name = file.filename().string();
            name.starts_with(prefix) && name.ends_with(".tmp") && !name.starts_with(own))
            unlink(file.c_str());
}

}  // namespace

Result<StagingFile> StagingFile::create(fs::path const& destination) {
    static std::atomic<std::uint64_t> counter = 0;
    auto const folder = destination.parent_path();
    TRY(make_private_folder(folder).context("failed to create provider cache directory {}", shown(folder)));
    auto const prefix = fmt::format(".{}.sync-", destination.filename().string());
    remove_leftovers(folder, prefix);
    for (int attempt = 0; attempt < 8; ++attempt) {
        // The counter keeps threads and repeated attempts apart. A name can still be taken by a
        // spared leftover of an earlier process with the same number, hence the loop.
        auto name = folder / fmt::format("{}{}-{}.tmp", prefix, getpid(), counter++);
        auto file = create_new_file(name);
        if (file) return StagingFile(std::move(name), destination, file.take());
        if (!is_system_error(file.failure(), EEXIST))
            return file.failure().context(fmt::format("failed to create {}", shown(name)));
    }
    return fail("no free temporary name beside {}", shown(destination));
}

// A moved-from path may hold anything, so it is emptied explicitly: otherwise both destructors
// could unlink the same file.
StagingFile::StagingFile(StagingFile&& other) noexcept
    : StagingFile(std::exchange(other.path_, {}), std::move(other.destination_), std::move(other.file_)) {}

StagingFile::~StagingFile() {
    if (!path_.empty()) unlink(path_.c_str());
}

Result<> StagingFile::write(std::string_view bytes) { return write_all(file_.get(), bytes); }

Result<> StagingFile::close() { return flush_and_close(file_); }

Result<> StagingFile::set_modification_time(std::uint64_t nanoseconds) const {
    constexpr std::uint64_t second = 1'000'000'000;
    // The access time stays as it is. 1'700'000'000'123'456'789 becomes 1'700'000'000 seconds and
    // 123'456'789 nanoseconds.
    timespec const times[] = {
        {0, UTIME_OMIT},
        {static_cast<time_t>(nanoseconds / second), static_cast<long>(nanoseconds % second)}};
    if (utimensat(AT_FDCWD, path_.c_str(), times, 0) != 0) return SystemError();
    return {};
}

bool StagingFile::equals_destination() const {
    auto const ours = stamp_of(path_), theirs = stamp_of(destination_);
    if (!ours || !theirs || ours->size != theirs->size) return false;
    constexpr std::int64_t block = 64 << 10;
    std::ifstream first(path_, std::ios::binary), second(destination_, std::ios::binary);
    std::string a, b;
    // 150,000 bytes are compared as 65,536, 65,536 and 18,928. The rest then falls below zero and
    // ends the loop, so it must be signed. Two empty files are equal.
    for (auto rest = ours->size; rest > 0; rest -= block) {
        a.resize(std::min(rest, block));
        b.resize(a.size());
        if (!first.read(a.data(), std::ssize(a)) || !second.read(b.data(), std::ssize(b)) || a != b)
            return false;
    }
    return true;
}

Result<> StagingFile::replace_destination() {
    if (rename(path_.c_str(), destination_.c_str()) != 0) return SystemError();
    path_.clear();
    return {};
}

}  // namespace tolmo
