/*
 * Decides whether a node can be used by checking its type, fields, plugin options, values and
 * "smux" section in that order, so that the first fault found gives the message.
 */
#include "standins/core/node_check.h"

#include "standins/core/config.h"
#include "standins/core/fields.h"
#include "standins/core/values.h"

namespace tolmo::standin {

namespace {
Result<> check_options(std::string_view row, Value const& options) {
    return check_fields(row, options.is_null() ? Mapping() : options);
}
}  // namespace

Result<> check_node(Value const& node) {
    auto const* type = node["type"].text();
    if (!type) return fail("missing type");
    auto const row = "proxy " + type->str();
    if (!find_fields(row)) return fail("unsupport proxy type: {}", *type);
    TRY(check_fields(row, node));
    // A plugin name without a field table is let through unchecked, unlike an unknown type above.
    if (auto const plugin = text_in(node, "plugin"); find_fields("plugin " + plugin))
        TRY(check_options("plugin " + plugin, node["plugin-opts"])
                .context("{}", fill_in("ss {at} initialize {plugin} error", node)));
    TRY(check_values(row, node));
    if (auto const& smux = node["smux"]; smux.mapping()) {
        TRY(check_fields("smux", smux));
        TRY(check_values("smux", smux));
    }
    return {};
}

}  // namespace tolmo::standin
