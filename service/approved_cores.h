// The cores that the installer has copied, which are the only programs that the service runs.
#pragma once

#include <mutex>

#include "brask-tolmo-service-ipc/records.h"
#include "service/user_files.h"

namespace tolmo::service {

inline constexpr std::size_t largest_program = 512 << 20;

// What the service says of itself.
ProtocolInfo service_version();

// A user's executable. Fails if it isn't a regular file, or if other users can write it.
Result<OpenFile> open_program_file(UserRights const& rights, std::filesystem::path const& file);

// A digest in `expected` is compared with the copy's.
Result<std::vector<CoreInspection>> inspect_cores(std::vector<ExpectedCore> const& expected);

struct ApprovedCore {
    std::string name, sha256;
    bool operator==(ApprovedCore const&) const = default;
};

// Any thread may call.
class ApprovedCores {
public:
    // The copy that a request's `core_path` selects by its file name. Denies with `invalid_core_path`, or with
    // `core_not_approved` if there is no copy or the file is unlike it.
    Result<ApprovedCore> select(User user, std::filesystem::path const& core_path);

private:
    Result<std::string> digest_of(User user, std::filesystem::path const& core_path);

    struct Digest {
        std::string file_version, sha256;
    };
    std::mutex mutex_;
    Digest last_;  // every staging asks
};

}  // namespace tolmo::service
