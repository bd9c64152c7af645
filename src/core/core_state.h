// How the core runs, and why it doesn't, as the page gets to know it.
#pragma once

#include "brask-tolmo-faults/fault.h"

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
    std::optional<Fault> fault = {};
    static constexpr auto fields =
        std::array{field<&StartFailed::detail>("detail"), field<&StartFailed::fault>("fault").omitted()};
};
struct ServiceCoreStopped {
    std::string detail;
    static constexpr auto fields = std::array{field<&ServiceCoreStopped::detail>("detail")};
};

}  // namespace core_failure

struct CoreFailure : std::variant<core_failure::StartFailed, core_failure::ServiceCoreStopped> {
    using variant::variant;
    static constexpr Rules rules{.keys_written = Spelling::camelCase,
                                 .tag = "kind",
                                 .doc = " Why the Core is not running, kept until a Core starts again."};
};

}  // namespace tolmo
