// Whole files: reading them, and replacing them atomically.
//
//     auto text = TRY(read_text(file).context("failed to read the file \"{}\"", shown(file)));
//     TRY(save_file_atomically(file, text, {.header = "# Nimbro Config"}));
//
// Whatever happens during a save (a full disk, kill -9, a power cut), the file holds afterwards either
// its old or its new content. New files can be read by their owner alone.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "base/failure.h"

namespace tolmo {

// Both fail with the system's own error (SystemError), as for 512 MB or more. A folder or a named pipe is no file.
Result<std::string> read_bytes(std::filesystem::path const& file);
// Refuses what isn't UTF-8.
Result<std::string> read_text(std::filesystem::path const& file);

// Whether there is nothing of that name. If an error hides what is there, it counts as there.
bool is_missing(std::filesystem::path const& file);

// Absolute and without links; the file must exist. Fails with the system's own error (SystemError).
Result<std::filesystem::path> canonical_path(std::filesystem::path const& path);

// Tells whether a file has changed since. Two changes within a few milliseconds that leave its size look
// like one.
struct FileStamp {
    std::int64_t size;
    std::int64_t changed;  // in nanoseconds since 1970
    bool operator==(FileStamp const&) const = default;
};
// Follows links.
Result<FileStamp> stamp_of(std::filesystem::path const& file);

struct SaveOptions {
    std::string_view header = {};  // a first line, followed by an empty one
    // Whether the content must outlast a power cut. False skips the fsync, for files that can be rebuilt.
    bool lasting = true;
};

// The folder must exist. An existing file's permissions stay; a symbolic link is itself replaced.
Result<> save_file_atomically(std::filesystem::path const& file, std::string_view content,
                              SaveOptions options = {});

// Creates a file that other processes may be creating too: the first one wins, and no reader sees it half
// written. Returns whether this call created it.
Result<bool> create_file_atomically(std::filesystem::path const& file, std::string_view content,
                                    SaveOptions options = {});

// Copies a file so that `target` is never seen half written. The copy has mode 0600.
enum class IfTaken { replace, fail };
Result<> copy_file_atomically(std::filesystem::path const& source, std::filesystem::path const& target,
                              IfTaken if_taken);

// The file takes the target's place whole, also on another volume.
Result<> move_file(std::filesystem::path const& source, std::filesystem::path const& target);

// Keeps the present content of a file that is only ever replaced, under a name that is free. This takes no space
// until then, except on another volume. Both have the same FileStamp.
Result<> link_or_copy(std::filesystem::path const& source, std::filesystem::path const& target);

// Joins a name that comes from data (a profile's file, an archive's entry) to a folder. Refuses what
// would lead out of the folder or names the folder itself. "\" counts as "/", as data often comes from
// Windows.
Result<std::filesystem::path> path_inside(std::filesystem::path const& folder, std::string_view name);

// A path as messages show it: what isn't valid UTF-8 in it becomes U+FFFD.
std::string shown(std::filesystem::path const& path);

}  // namespace tolmo
