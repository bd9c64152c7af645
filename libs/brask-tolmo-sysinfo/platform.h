// What the program tells about the machine and itself when a user reports a problem. Asking the system
// is the business of libs/platform.
#pragma once

#include "base/clock.h"
#include "data/record.h"

namespace tolmo {

struct SystemInfo {
    std::string system_name;
    std::string system_version;

    static constexpr auto fields = std::array{
        field<&SystemInfo::system_name>("system_name"),
        field<&SystemInfo::system_version>("system_version"),
    };
};

class Platform {
public:
    explicit Platform(std::string_view app_version);

    SystemInfo system_info() const;
    std::uint64_t uptime() const;  // in milliseconds
    std::string const& app_version() const { return app_version_; }
    bool is_administrator() const { return is_administrator_; }

    // Seven lines, for a person to read. `running_mode` says how the core runs.
    std::string report(std::string_view running_mode) const;

private:
    SystemInfo system_;
    std::string kernel_version_;
    std::string architecture_;
    std::string app_version_;
    bool is_administrator_;
    Instant started_ = Clock::now();
};

}  // namespace tolmo
