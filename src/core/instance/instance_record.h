// "singleton-instance.json": how a second start reaches the running instance. The file outlives the
// instance, so that the next one can use the same port.
#pragma once

#include <filesystem>

#include "data/record.h"

namespace tolmo {

struct InstanceRecord {
    std::uint16_t port = 0;  // of the local server, on 127.0.0.1
    std::string token;       // never log it

    static constexpr auto fields = std::array{
        field<&InstanceRecord::port>("port"),
        field<&InstanceRecord::token>("token"),
    };
};

// Fails for a file that is damaged, not private to the user, or not a regular file.
Result<InstanceRecord> read_instance_record(std::filesystem::path const& file);
// Replaces whatever has that name by a private file.
Result<> write_instance_record(std::filesystem::path const& file, InstanceRecord const& record);

}  // namespace tolmo
