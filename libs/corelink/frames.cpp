#include "corelink/frames.h"

#include "base/mask.h"
#include "corelink/keys.h"
#include "data/json.h"

namespace tolmo::corelink {

namespace {
struct OpenConnections {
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
    return write_json(ConnectionsCount{open->connections ? open->connections->size() : 0});
}

Result<std::string> log_line_body(std::string_view message) {
    auto line = message.contains("://") ? read_json<LogLine>(message) : fail("no address");
    if (!line) return json_body_or_string(std::string(message));
    line->payload = mask_urls_in_text(line->payload);
    return write_json(*line);
}

std::string dropped_log_lines() {
    return write_json(LogLine{"warning", "Lines are missing here: more came than could be shown"});
}

}  // namespace tolmo::corelink
