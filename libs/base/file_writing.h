// Files that are written piece by piece. For content that is in memory as a whole, see base/files.h.
//
//     auto file = TRY(create_new_file(name));
//     TRY(write_all(file.get(), piece));
//     TRY(flush_and_close(file));
//
// All fail with the system's own error (SystemError).
#pragma once

#include <filesystem>
#include <functional>
#include <string_view>

#include "base/descriptor.h"
#include "base/failure.h"

namespace tolmo {

// Takes content piece by piece. A failure ends the operation that supplies it.
using ByteSink = std::function<Result<>(std::string_view piece)>;

// With mode 0600 (0700 if executable). Fails with EEXIST if the name is taken, also by a link.
Result<Descriptor> create_new_file(std::filesystem::path const& name, bool executable = false);

Result<> write_all(int file, std::string_view content);

// `lasting`: the content must outlast a power cut.
Result<> flush_and_close(Descriptor& file, bool lasting = true);

// Copies a file so that `target` is never seen half written. The copy has mode 0600.
enum class IfTaken { replace, fail };
Result<> copy_file_atomically(std::filesystem::path const& source, std::filesystem::path const& target,
                              IfTaken if_taken);

// Keeps the present content of a file that is only ever replaced, under a name that is free. This takes no space
// until then, except on another volume. Both have the same FileStamp.
Result<> link_or_copy(std::filesystem::path const& source, std::filesystem::path const& target);

}  // namespace tolmo
