// JavaScript: one fresh context, in which the scripts of a request are evaluated. An error here
// becomes the answer and ends the process.
#pragma once

#include <string_view>

#include <JavaScriptCore/JavaScript.h>

#include "brask-tolmo-profile-script/engine/protocol.h"

namespace tolmo::engine {

class Context {
public:
    Context();

    // Gives the scripts __tolmo_config__ and __tolmo_log__(level, data).
    void bind_config(Texts const& pieces);
    JSValueRef evaluate(std::string_view script);
    [[noreturn]] void answer_with(JSValueRef value);

private:
    JSObjectRef object(std::string_view script);
    void set_global(std::string_view name, JSValueRef value, JSPropertyAttributes attributes);

    JSGlobalContextRef context_;
    JSObjectRef promise_, join_, cut_;
};

}  // namespace tolmo::engine
