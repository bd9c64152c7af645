#include "ipc/command_failure.h"

#include "data/json.h"
#include "ipc/system_proxy_error.h"

namespace tolmo {

CommandFailure to_command_failure(Failure const& failure, FailureForm const& form) {
    if (auto const* ready = failure.find<CommandFailure>()) return *ready;

    CommandFailure result;
    result.detail = form.with_causes ? failure.full() : failure.message();
    if (!form.code.empty()) result.code = form.code;
    if (form.proxy_code)
        if (auto const* proxy = failure.find<SystemProxyError>()) result.code = proxy->code();
    return result;
}

std::string to_rejection(Failure const& failure, FailureForm const& form) {
    return form.as_text ? write_json(failure.message()) : write_json(to_command_failure(failure, form));
}

}  // namespace tolmo
