/*
 * Reads a call's arguments in the order of the command's row and keeps the first problem, which
 * `run` returns in place of calling the function.
 */
#include "ipc/command.h"

namespace tolmo::ipc {

std::string_view ArgumentReader::command_name() const {
    auto name = call_.command.name;
    // "plugin:updater|check" gives "check". Without a '|', `find` returns npos, and adding 1 wraps
    // to 0, so the whole name stays.
    return name.substr(name.find('|') + 1);
}

Value const* ArgumentReader::find(bool is_optional) {
    // Advances even if the argument is then refused, so that the later ones still match their
    // names.
    key_ = spell(call_.command.arguments[next_++], Spelling::camelCase);
    record_in_span("arg", key_);
    if (call_.bytes) {
        refuse(fmt::format("command {} expected a value for key {} but the IPC call used a bytes payload",
                           command_name(), key_));
        return nullptr;
    }
    auto const* members = call_.arguments.mapping();
    auto const* value = members ? members->find(key_) : nullptr;
    if (!value && !is_optional)
        refuse(fmt::format("command {} missing required key {}", command_name(), key_));
    return value;
}

Channel ArgumentReader::take_channel() {
    Channel none(nullptr, 0);
    auto const* value = find(false);
    if (!value) return none;
    auto const* text = value->text();
    if (!text) return refuse(from_value<std::string>(*value).failure().full()), none;
    auto channel = Channel::from(call_.page, *text);
    if (!channel && problem_.empty())
        problem_ = fmt::format("invalid channel value `{}`, expected a string in the `__CHANNEL__:ID` format",
                               *text);
    return channel.value_or(none);
}

void ArgumentReader::refuse(std::string_view problem) {
    // Reading goes on after a refusal, and later problems must not replace the first.
    if (!problem_.empty()) return;
    problem_ = fmt::format("invalid args `{}` for command `{}`: {}", key_, command_name(), problem);
}

}  // namespace tolmo::ipc
