// Reads files out of the folder in which the service runs the core.
//
//     RuntimeFiles files{client, credentials, session};
//     auto copy = TRY(files.decode_runtime_file_chunk("geoip.dat", staging, wait));
//     if (copy.outcome == RuntimeFileCopy::Outcome::Copied) TRY(staging.replace_destination());
#pragma once

#include "brask-tolmo-service-ipc/client.h"
#include "core/service/staging_file.h"

namespace tolmo {

struct RuntimeFileFetch {
    std::optional<runtime_file::Chunk> chunk = {};  // none if the file is absent, or the session has ended
    bool session_ended = false;
};

struct RuntimeFileCopy {
    enum class Outcome : std::uint8_t {
        Copied,
        NotReady,  // absent, empty, or still being written
        SessionEnded,
    };
    Outcome outcome;
    std::uint64_t len = 0;
    std::optional<std::uint64_t> mtime_ns = {};
};

// How long a file must have been left alone to count as complete.
inline constexpr std::uint64_t runtime_file_settle_ns = 2'000'000'000;

struct RuntimeFiles {
    ServiceClient& client;
    ServiceCredentials credentials;
    SessionCredential session;

    // One request. An offset at or past the end asks only for the file's length and time.
    Result<RuntimeFileFetch> fetch_runtime_file_chunk(RuntimeFileRequest request, Wait const& wait) const;
    // Copies the whole file into `staging`, and if it succeeds, closes that and gives it the file's time.
    Result<RuntimeFileCopy> decode_runtime_file_chunk(std::string const& destination, StagingFile& staging,
                                                      Wait const& wait) const;
};

}  // namespace tolmo
