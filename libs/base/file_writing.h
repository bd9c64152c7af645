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

// In a failure: the folder takes no new files. The system's own error says why.
struct NoNewFile {
    std::filesystem::path folder;
};

// With mode 0600 (0700 if executable). Fails with EEXIST if the name is taken, also by a link; else with NoNewFile too.
Result<Descriptor> create_new_file(std::filesystem::path const& name, bool executable = false);

Result<> write_all(int file, std::string_view content);

// `lasting`: the content must outlast a power cut.
Result<> flush_and_close(Descriptor& file, bool lasting = true);

}  // namespace tolmo
