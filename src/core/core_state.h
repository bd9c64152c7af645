// How the core runs, and why it doesn't, as the page gets to know it.
#pragma once

#include "data/record.h"

namespace tolmo {

enum class RunningMode : std::uint8_t {
    Service,  // the companion service runs it
    Sidecar,  // it is our own child
    NotRunning,
};
constexpr auto words(RunningMode) {
    using enum RunningMode;
    return std::array{word(Service, "Service"), word(Sidecar, "Sidecar"), word(NotRunning, "NotRunning")};
}

namespace core_failure {

struct StartFailed {
    std::string detail;
    static constexpr auto fields = std::array{field<&StartFailed::detail>("detail").unnamed()};
};
struct ServiceCoreStopped {
    std::string detail;
    static constexpr auto fields = std::array{field<&ServiceCoreStopped::detail>("detail").unnamed()};
};

}  // namespace core_failure

struct CoreFailure : std::variant<core_failure::StartFailed, core_failure::ServiceCoreStopped> {
    using variant::variant;
    static constexpr Rules rules{.keys_written = Spelling::camelCase,
                                 .tag = "kind",
                                 .content = "detail",
                                 .doc = " Why the Core is not running, kept until a Core starts again."};
};

}  // namespace tolmo
