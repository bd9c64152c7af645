/*
 * Turns raw feed messages into JSON for the page; a converter that can't read a message as its
 * record hands it to json_body_or_string, so the result is JSON in every case.
 */
#include "corelink/frames.h"

#include "corelink/keys.h"
#include "data/json.h"
#include "platform/core_output.h"

namespace tolmo::corelink {

namespace {
struct OpenConnections {
    // The elements are only counted, so they may be of any kind: an object, 5 and null make three.
    std::optional<std::vector<Unread>> connections;

    static constexpr auto rules = as_named;
    static constexpr auto fields = std::array{field<&OpenConnections::connections>()};
};
}  // namespace

std::string json_body_or_string(std::string message) {
    return is_json(message) ? std::move(message) : write_json(message);
}

Result<std::string> connections_count_body(std::string_view message) {
    auto open = read_json<OpenConnections>(message);
    if (!open) return json_body_or_string(std::string(message));
    // An absent or null list counts as 0.
    return write_json(ConnectionsCount{open->connections ? open->connections->size() : 0});
}

Result<std::string> log_line_body(std::string_view message) {
    // A busy core sends thousands that need no change.
    bool const is_readable = message.size() <= 1000 && !message.contains("://");
    // The failure is no error here: it leads to the branch that passes the message on without
    // parsing it.
    auto line = is_readable ? fail("it stays as it is") : read_json<LogLine>(message);
    if (!line) return json_body_or_string(std::string(message));
    line->payload = readable_core_output(line->payload);
    return write_json(*line);
}

std::string dropped_log_lines() {
    return write_json(LogLine{"warning", "Lines are missing here: more came than could be shown"});
}

}  // namespace tolmo::corelink
