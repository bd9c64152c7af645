/*
 * Gives a C++ type the key and header under which it is exported, and a command its place in the
 * list. type_row strips known prefixes from the name and looks up the rest in `table`; a miss
 * yields a row made from the name alone, so callers needn't tell the two apart. From that row,
 * key() makes the type's identity in the registry and fill_header the visible part of its entry.
 * Rows hold only views: into literals for a listed type, into the caller's string for another one.
 */
#include "type_export/type_table.h"

#include <algorithm>

#include "data/shape.h"

namespace tolmo {

namespace {

// Tools that read the descriptions (`brask-tolmo-types --json`) may know a type by its module path and location. So these
// stay as they are, although they name no module or file of this program.
constexpr TypeRow table[] = {
    {"CommandFailure", "app_lib::cmd", {R"(src\cmd\mod)", 7, 57}},
    {"SystemProxy", "app_lib::cmd::network", {R"(src\cmd\network)", 88, 28}},
    {"AutoProxy", "app_lib::cmd::network", {R"(src\cmd\network)", 95, 28}},
    {"ProfileSelection", "app_lib::cmd::profile", {R"(src\cmd\profile)", 316, 39}},
    {"ProfileCreate", "app_lib::cmd::profile", {R"(src\cmd\profile)", 322, 39}},
    {"ProfilePatch", "app_lib::cmd::profile", {R"(src\cmd\profile)", 346, 39}},
    {"RuntimeLogs", "app_lib::cmd::runtime", {R"(src\cmd\runtime)", 41, 28}},
    {"ServiceInstallOutcome", "app_lib::cmd::service", {R"(src\cmd\service)", 11, 50}},
    {"BraskInfo", "app_lib::config::brask", {R"(src\config\brask)", 271, 72}},
    {"ProfileDnsSettings", "app_lib::config::dns", {R"(src\config\dns)", 113, 57}},
    {"ITolmo", "app_lib::config::tolmo", {R"(src\config\tolmo)", 14, 57}},
    {"ITolmoTestItem", "app_lib::config::tolmo", {R"(src\config\tolmo)", 210, 57}},
    {"ITolmoTheme", "app_lib::config::tolmo", {R"(src\config\tolmo)", 219, 57}},
    {"ProxyPortSettings", "app_lib::core::listener", {R"(src\core\listener)", 41, 30}},
    {"ToggleableProxyPort", "app_lib::core::listener", {R"(src\core\listener)", 51, 43}},
    {"ListenerProbe", "app_lib::core::listener", {R"(src\core\listener)", 57, 30}},
    {"ListenerTransport", "app_lib::core::listener", {R"(src\core\listener)", 64, 75}, "lowercase"},
    {"ListenerProbeOutcome", "app_lib::core::listener", {R"(src\core\listener)", 71, 43}},
    {"SaveProxyPortsOutcome", "app_lib::core::listener", {R"(src\core\listener)", 80, 43}},
    {"RunningMode", "app_lib::core::manager", {R"(src\core\manager\mod)", 57, 63}},
    {"CoreFailure", "app_lib::core::manager", {R"(src\core\manager\mod)", 75, 57}},
    {"NoticeStatus", "app_lib::core::notify", {R"(src\core\notify\mod)", 7, 63}},
    {"FailedOperation",
     "app_lib::core::notify::notification",
     {R"(src\core\notify\notification)", 46, 63},
     "camelCase",
     " Operation associated with a pending failure."},
    {"PendingFailure", "app_lib::core::notify::notification", {R"(src\core\notify\notification)", 76, 57}},
    {"SidecarFailureSnapshot",
     "app_lib::core::notify::notification",
     {R"(src\core\notify\notification)", 245, 51}},
    {"TolmoEventPayloads",
     "app_lib::core::notify::notification",
     {R"(src\core\notify\notification)", 451, 1}},
    {"ProfileUpdatePayload",
     "app_lib::core::notify::notification",
     {R"(src\core\notify\notification)", 465, 28}},
    {"PendingAction",
     "app_lib::core::runstate::health",
     {R"(src\core\runstate\health)", 35, 63},
     "camelCase"},
    {"RunStateView", "app_lib::core::runstate::health", {R"(src\core\runstate\health)", 121, 42}},
    {"ServiceHealthKind",
     "app_lib::core::runstate::health",
     {R"(src\core\runstate\health)", 354, 63},
     "camelCase"},
    {"ServiceFallbackNotice", "app_lib::core::service", {R"(src\core\service)", 53, 57}},
    {"InstallUpdateOutcome", "app_lib::core::updater", {R"(src\core\updater)", 20, 21}, "snake_case"},
    {"DownloadEvent", "app_lib::core::updater", {R"(src\core\updater)", 164, 28}},
    {"ValidationErrorKind", "app_lib::core::validate", {R"(src\core\validate)", 57, 56}, "camelCase"},
    {"ValidationSkipReason", "app_lib::core::validate", {R"(src\core\validate)", 100, 56}, "camelCase"},
    {"ValidationOutcome", "app_lib::core::validate", {R"(src\core\validate)", 116, 50}},
    {"LocalBackupFile", "app_lib::feat::backup", {R"(src\feat\backup)", 19, 28}},
    {"CoreUpgradeReport", "app_lib::feat::core_upgrade", {R"(src\feat\core_upgrade)", 37, 35}},
    {"DnsOverrideOutcome", "app_lib::feat::dns", {R"(src\feat\dns)", 18, 21}},
    {"IconInfo", "app_lib::feat::icon", {R"(src\feat\icon)", 11, 55}},
    {"YamlMapping", "app_lib::ipc", {R"(src\ipc)", 105, 48}},
    {"YamlValue", "app_lib::ipc", {R"(src\ipc)", 109, 48}},
    {"WebDavFile", "app_lib::ipc", {R"(src\ipc)", 113, 28}},
    {"NetworkInterfaceView", "app_lib::ipc", {R"(src\ipc)", 129, 28}},
    {"InterfaceAddress", "app_lib::ipc", {R"(src\ipc)", 136, 48}},
    {"ipc::IpAddress", "app_lib::ipc", {R"(src\ipc)", 142, 48}},
    {"PlatformTolmoFields", "app_lib::ipc", {R"(src\ipc)", 201, 48}},
    {"JsonValue", "app_lib::ipc", {R"(src\ipc)", 217, 48}},
    {"media_unlock::UnlockItem",
     "brask_tolmo_media_unlock::types",
     {R"(brask-tolmo-media-unlock\src\types)", 5, 48}},
    {"PrfItem", "brask_tolmo_profile"},
    {"PrfSelected", "brask_tolmo_profile", {R"(brask-tolmo-profile\src\lib)", 45, 72}},
    {"PrfExtra", "brask_tolmo_profile", {R"(brask-tolmo-profile\src\lib)", 52, 63}},
    {"PrfOption", "brask_tolmo_profile", {R"(brask-tolmo-profile\src\lib)", 60, 72}},
    {"IProfiles", "brask_tolmo_profile", {R"(brask-tolmo-profile\src\lib)", 130, 57}},
    {"ProxyViewV1", "brask_tolmo_proxy_view", {R"(brask-tolmo-proxy-view\src\lib)", 46, 43}},
    {"ProxyViewOrderSource", "brask_tolmo_proxy_view", {}, "lowercase"},
    {"ProxyViewProviderState", "brask_tolmo_proxy_view", {}, "lowercase"},
    {"ProxyGroupView", "brask_tolmo_proxy_view"},
    {"ProxyNodeView", "brask_tolmo_proxy_view"},
    {"ProxyCapabilities", "brask_tolmo_proxy_view"},
    {"corelink::DelayHistory", "brask_tolmo_proxy_view"},
    {"ProxyNodeSource", "brask_tolmo_proxy_view"},
    {"ProxyMemberRef", "brask_tolmo_proxy_view"},
    {"proxy_view::ProxyMemberUnresolvedReason", "brask_tolmo_proxy_view"},
    {"ProxyProviderView", "brask_tolmo_proxy_view"},
    {"ProxyProviderVehicleType", "brask_tolmo_proxy_view"},
    {"ProxySubscriptionInfo", "brask_tolmo_proxy_view"},
    {"SystemInfo", "brask_tolmo_sysinfo::commands", {R"(brask-tolmo-sysinfo\src\commands)", 8, 21}},
};

// Likewise the order of the exported commands. A new command needs no entry: it is listed after these.
// clang-format off
constexpr std::string_view command_order[] = {
    "get_system_info", "get_app_uptime", "export_diagnostic_info", "probe_listener", "save_proxy_ports",
    "get_sys_proxy", "get_auto_proxy", "get_embedded_server_port", "open_app_dir", "open_logs_dir",
    "open_core_dir", "get_network_interfaces", "get_system_hostname", "restart_app", "install_update",
    "cancel_update_download", "restart_core", "upgrade_brask_core", "get_runtime_state",
    "get_pending_failures", "get_sidecar_failure", "entry_lightweight_mode", "install_service",
    "uninstall_service", "reinstall_service", "repair_service", "continue_with_sidecar",
    "sync_runtime_providers", "get_brask_info", "patch_brask_config", "patch_brask_mode", "get_brask_mode",
    "change_brask_core", "get_runtime_config", "get_proxy_view", "get_runtime_yaml", "get_runtime_logs",
    "get_runtime_proxy_chain_config", "update_proxy_chain_config_in_runtime", "invoke_uwp_tool",
    "copy_brask_env", "record_selected_node", "switch_proxy_node", "save_dns_config", "apply_dns_config",
    "set_dns_override", "take_dns_override_notice", "take_service_fallback_notice", "get_core_startup_error",
    "take_service_repair_notice", "take_service_owner_notice", "take_discarded_keys_notice",
    "get_dns_config_content", "validate_dns_config", "get_brask_logs", "get_tolmo_config",
    "patch_tolmo_config", "test_delay", "get_app_dir", "copy_icon_file", "download_icon_cache",
    "open_devtools", "exit_app", "get_network_interfaces_info", "get_profiles", "enhance_profiles",
    "patch_profiles_config", "view_profile", "patch_profile", "create_profile", "import_profile",
    "reorder_profile", "update_profile", "delete_profile", "read_profile_file", "save_profile_file",
    "get_next_update_time", "create_local_backup", "list_local_backup", "delete_local_backup",
    "restore_local_backup", "import_local_backup", "export_local_backup", "create_webdav_backup",
    "save_webdav_config", "list_webdav_backup", "delete_webdav_backup", "restore_webdav_backup",
    "get_unlock_items", "check_media_unlock", "check_media_unlock_item",
};
// clang-format on

}  // namespace

// Joins the module path and the last part of the name, so "ipc::IpAddress" in "app_lib::ipc"
// becomes "app_lib::ipc::IpAddress". The C++ namespace in a row's name helps to find the row but
// isn't part of the key. Two rows with the same path and the same last part would therefore share
// a key, and the registry would keep only the description that came first. Adding a row for a
// type, or changing its path, changes its key and with it each reference to it.
TypeKey TypeRow::key() const { return fmt::format("{}::{}", module_path, bare_name(name)); }

// Leaves the entry's key and body to the code that registers the type. `case_style` isn't passed
// on either: whoever describes an enumeration's texts has to take it from the row.
void TypeRow::fill_header(NamedTypeDescription& entry) const {
    entry.name = bare_name(name);
    entry.module_path = module_path;
    // Empty for most rows. For a record, the caller puts the record's own text here afterwards.
    entry.doc = doc;
    // A row without a location, such as that of PrfItem, passes on a default one.
    entry.location = location;
}

// For example, "tolmo::corelink::DelayHistory" loses "tolmo::" and matches the row
// "corelink::DelayHistory"; "DelayHistory" alone would match nothing. The row is returned by
// value, but its views still point at the literals or at `name`.
TypeRow type_row(std::string_view name) {
    constexpr std::string_view ours = "tolmo::", anonymous = "{anonymous}::";
    auto short_name = name;
    // The order matters, as each prefix is tried once: "tolmo::{anonymous}::Item" loses both and
    // becomes "Item". The other way round, "{anonymous}::" wouldn't be at the front when its turn
    // came, and a row named "Item" would be missed.
    for (auto prefix : {ours, anonymous})
        if (short_name.starts_with(prefix)) short_name.remove_prefix(prefix.size());
    // The whole remaining name has to match, and the first such row counts. On a miss the path
    // comes from the full name, not the shortened one: "tolmo::area::Item" gets the path
    // "tolmo::area" and so the key "tolmo::area::Item". A name without "::" gets the path "tolmo",
    // so "Item" and "tolmo::Item" end up with the same key.
    if (auto const* row = std::ranges::find(table, short_name, &TypeRow::name); row != std::end(table))
        return *row;
    // The compiler may leave out the outermost namespace.
    return {.name = short_name,
            .module_path = name.contains("::") ? name.substr(0, name.rfind("::")) : "tolmo"};
}

// The index in `command_order`: 0 for "get_system_info", 5 for "get_sys_proxy". A name that isn't
// listed gets the array's length, which is greater than each listed index, so it sorts to the end.
// All such names tie, so a caller that wants them in a fixed order has to sort stably. Only the
// relative order counts: an entry that no command uses any more leaves no gap.
std::size_t export_position(std::string_view command) {
    return std::ranges::find(command_order, command) - command_order;
}

}  // namespace tolmo
