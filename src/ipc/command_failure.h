// What a failed command tells the page.
//
//     return to_command_failure(failure, {.code = "CORE_CHANGE_FAILED", .with_causes = true});
#pragma once

#include "brask-tolmo-faults/fault.h"
#include "shell/page.h"

namespace tolmo {

enum class FailedOperation : std::uint8_t {
    SystemProxyEnable,
    SystemProxyDisable,
    SystemProxyRestore,
    SystemProxyGuard
};
constexpr auto words(FailedOperation) {
    using enum FailedOperation;
    return std::array{
        word(SystemProxyEnable, "systemProxyEnable", "SystemProxyEnable"),
        word(SystemProxyDisable, "systemProxyDisable", "SystemProxyDisable"),
        word(SystemProxyRestore, "systemProxyRestore", "SystemProxyRestore"),
        word(SystemProxyGuard, "systemProxyGuard", "SystemProxyGuard"),
    };
}

struct CommandFailure {
    std::optional<std::string> code;
    std::string detail;
    std::optional<FailedOperation> operation;
    std::optional<Fault> fault = {};

    static constexpr auto fields = std::array{
        field<&CommandFailure::code>("code").omitted().doc(" Stable frontend identifier, when classified."),
        field<&CommandFailure::detail>("detail").doc(" Human-readable diagnostic detail."),
        field<&CommandFailure::operation>("operation")
            .omitted()
            .doc(" Requested operation when known by the command."),
        field<&CommandFailure::fault>("fault").omitted(),
    };
    static constexpr Rules rules{.doc = " Structured command failure returned to the frontend."};

    std::string message() const { return detail; }
};

// How a command's failures become what the page gets. Said in the command's row.
struct FailureForm {
    std::string_view code = {};
    bool with_causes = false;  // the detail is the whole chain, not only the outermost text
    bool proxy_code = false;   // a SystemProxyError inside gives the code instead
    bool as_text = false;      // only the outermost text, not a CommandFailure
};

// A CommandFailure in the chain was made on purpose, and stays as it is.
CommandFailure to_command_failure(Failure const& failure, FailureForm const& form);
Payload to_rejection(Failure const& failure, FailureForm const& form);

}  // namespace tolmo
