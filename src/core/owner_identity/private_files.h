// Files in the data folder that only the current user may touch: the owner token, and the record and
// lock of the single-instance check.
//
//     auto lock = TRY(open_user_lock_file(home / "singleton-instance.lock"));
//     if (flock(lock.get(), LOCK_EX | LOCK_NB) == 0 && is_file_at(lock, home / "singleton-instance.lock")) …
//
// No link is followed, and kind, owner and permissions are checked on the open file. Failures of the
// system keep their SystemError as the cause.
#pragma once

#include <filesystem>

#include "base/descriptor.h"
#include "base/failure.h"

namespace tolmo {

// An existing file, for reading. Fails if other users have access to it.
Result<Descriptor> open_private_user_file(std::filesystem::path const& file);

// For flock(); created if missing, and closed to other users if it wasn't.
Result<Descriptor> open_user_lock_file(std::filesystem::path const& file);

// Whether the open file still has that name. Ask after locking: it may have been deleted meanwhile.
bool is_file_at(Descriptor const& opened, std::filesystem::path const& file);

// The owner token of that data folder as 64 hexadecimal digits; made on first use.
Result<std::string> load_or_create_owner_token(std::filesystem::path const& data_root);

}  // namespace tolmo
