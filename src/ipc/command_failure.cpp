/*
 * Turns a Failure into what the page receives, in the form that the command's row asks for.
 */
#include "ipc/command_failure.h"

#include "data/json.h"
#include "ipc/system_proxy_error.h"

namespace tolmo {

CommandFailure to_command_failure(Failure const& failure, FailureForm const& form) {
    if (auto const* ready = failure.find<CommandFailure>()) return *ready;

    CommandFailure result;
    result.detail = form.with_causes ? failure.full() : failure.message();
    if (!form.code.empty()) result.code = form.code;
    // Without a SystemProxyError in the chain, the code from the row stays.
    if (form.proxy_code)
        if (auto const* proxy = failure.find<SystemProxyError>()) result.code = proxy->code();
    result.fault = fault_of(failure);
    return result;
}

Payload to_rejection(Failure const& failure, FailureForm const& form) {
    if (!form.as_text) return {write_json(to_command_failure(failure, form))};
    // Plain text has no field for the fault, so it travels beside the data, empty if there is
    // none.
    auto const fault = fault_of(failure);
    return {.data = write_json(failure.message()), .fault = fault ? write_json(*fault) : ""};
}

}  // namespace tolmo
