/*
 * Builds the table of plugin commands that pages may call and answers questions about it.
 * command_grants expands the compact rows, adds the core commands from the manifest and then fills
 * in the scopes that the digits in the rows refer to. A call is judged by its origin first:
 * matching keeps the grants that fit the window or view, and admits needs at least one of them for
 * a plugin command. allows_url then compares an address with the scopes of a command.
 */
#include "context/grants.h"

#include <algorithm>

#include <fnmatch.h>

#include "shell/window.h"

namespace tolmo {

namespace {

// Commands of a plugin with their grants. One letter stands for one grant: "w" admits the window
// "main", "v" a view of that name too; a digit after it names the scope. A command without
// letters of its own has the plugin's default grants.
//
// A letter that is repeated changes nothing. Most of these commands don't exist here, but a call to one of them is answered
// with "not found" instead of "not allowed", which scripts may rely on.
struct PluginRow {
    std::string_view plugin;
    // Used for a command without a colon; letters after a colon replace these and don't add to
    // them.
    std::string_view default_grants;
    // Separated by exactly one space, each as "name" or "name:letters".
    std::string_view commands;
};

constexpr PluginRow rows[] = {
    {"app", "w",
     "bundle_type identifier name register_listener remove_listener supports_multiple_windows "
     "toolkit_version version"},
    {"autostart", "v", "disable enable is_enabled"},
    {"clipboard-manager", "w", "read_text write_text"},
    {"deep-link", "v", "get_current"},
    {"dialog", "w", "message:vvvw open:vww save:vw"},
    {"event", "w", "emit emit_to listen unlisten"},
    {"fs", "wwwwww",
     "exists:wwwwwww fstat lstat open:wwwwwww read read_dir read_file:wwwwwww read_text_file "
     "read_text_file_lines read_text_file_lines_next seek stat unwatch watch write:w write_file:w"},
    {"global-shortcut", "w", "is_registered register register_all unregister unregister_all"},
    {"http", "v", "fetch:vvv1 fetch_cancel:vv2 fetch_send:vv3 fetch_read_body:vv4 fetch_cancel_body:vv5"},
    {"image", "w", "from_bytes from_path new rgba size"},
    {"menu", "w",
     "append create_default get insert is_checked is_enabled items new popup prepend remove remove_at "
     "set_accelerator set_as_app_menu set_as_help_menu_for_nsapp set_as_window_menu "
     "set_as_windows_menu_for_nsapp set_checked set_enabled set_icon set_text text"},
    {"notification", "v",
     "batch cancel check_permissions create_channel delete_channel get_active get_pending "
     "is_permission_granted list_channels notify permission_state register_action_types "
     "register_listener remove_active remove_listener request_permission show"},
    {"opener", "w", "open_url:w6"},
    {"path", "w",
     "basename dirname extname is_absolute join normalize resolve resolve_directory "
     "resolve_external_bin"},
    {"resources", "w", "close"},
    {"tray", "w",
     "get_by_id new remove_by_id set_icon set_icon_as_template set_icon_templated "
     "set_icon_with_as_template set_menu set_native_icon set_show_menu_on_left_click "
     "set_show_menu_on_right_click set_temp_dir_path set_title set_tooltip set_visible show_menu"},
    {"updater", "vv", "check:vvv download download_and_install:vvv install"},
    {"webview", "w",
     "create_webview create_webview_window get_all_webviews internal_toggle_devtools print "
     "set_webview_background_color:v webview_position webview_size"},
    {"window", "w",
     "activity_name available_monitors center close create current_monitor cursor_position "
     "get_all_windows hide inner_position inner_size internal_toggle_maximize is_always_on_top "
     "is_closable is_decorated is_enabled is_focused is_fullscreen is_maximizable is_maximized "
     "is_minimizable is_minimized is_resizable is_visible maximize:ww minimize:ww monitor_from_point "
     "outer_position outer_size primary_monitor request_user_attention scale_factor scene_identifier "
     "set_always_on_top set_background_color:v set_closable set_content_protected set_cursor_grab "
     "set_cursor_icon set_cursor_position set_cursor_visible set_decorations set_focus set_fullscreen "
     "set_icon set_ignore_cursor_events set_max_size set_maximizable:ww set_min_size "
     "set_minimizable:ww set_position set_resizable set_size set_skip_taskbar set_theme:v set_title "
     "show start_dragging start_resize_dragging theme title toggle_maximize unmaximize:ww "
     "unminimize:ww"},
};

// "vv2" gives two grants for views, the second with scope 2. A digit belongs to the grant before
// it, so the text must not start with one. Scopes have a single digit: a second one would
// overwrite the first.
std::vector<CommandGrant> read_grants(std::string_view letters) {
    std::vector<CommandGrant> grants;
    for (char letter : letters) {
        if (letter == 'w' || letter == 'v')
            grants.push_back({.main_view = letter == 'v'});
        else
            grants.back().scope = letter - '0';
    }
    return grants;
}

void add_plugin(CommandGrantTable& table, PluginRow const& row) {
    for (auto rest = row.commands; !rest.empty();) {
        auto command = rest.substr(0, rest.find(' '));
        // Drops the command and the space after it. The last command has no space, and removing
        // more than is left would be undefined, hence the minimum.
        rest.remove_prefix(std::min(rest.size(), command.size() + 1));
        auto colon = command.find(':');
        // For "open:vww" the name is "open" and the grants are "vww". Without a colon, substr up
        // to npos below yields the whole name.
        auto grants = colon == command.npos ? row.default_grants : command.substr(colon + 1);
        // emplace keeps an existing entry, so if a command were listed twice, the first would
        // count.
        table.allowed.emplace(fmt::format("plugin:{}|{}", row.plugin, command.substr(0, colon)),
                              read_grants(grants));
    }
}

GrantScope addresses(std::string_view first, std::string_view second) {
    return {List::of(Mapping{{"url", first}}, Mapping{{"url", second}}), {}};
}

// Any path: the narrower patterns add nothing, and are listed only for completeness.
GrantScope file_scope() {
    GrantScope scope;
    // These six entries are plain texts; those that follow are mappings with a path.
    for (int twice = 0; twice < 2; ++twice)
        for (auto pattern : {"$APPDATA/**", "$RESOURCE/../**", "**"}) scope.allow.append(pattern);

    auto add_folder = [&](std::string_view folder, std::string_view below) {
        scope.allow.append(Mapping{{"path", folder}});
        scope.allow.append(Mapping{{"path", fmt::format("{}/{}", folder, below)}});
    };
    // 2 patterns for 5 folders, 2 entries each: 20 entries, ordered by pattern first.
    for (auto below : {"*", "**"})
        for (auto folder : {"$APPCONFIG", "$APPDATA", "$APPLOCALDATA", "$APPCACHE", "$APPLOG"})
            add_folder(folder, below);
    // Another 8 entries, this time ordered by folder first.
    for (auto folder : {"$APPCACHE", "$APPCONFIG"})
        for (auto below : {"*", "**"}) add_folder(folder, below);
    return scope;
}

}  // namespace

bool CommandGrantTable::admits(std::string_view command, CallOrigin const& from) const {
    if (!from.own_page) return false;
    // A plugin command that isn't in the table has no matching grants and is refused, but one of
    // the program's own is admitted without a lookup.
    return !command.starts_with("plugin:") || !matching(command, from).empty();
}

std::vector<CommandGrant> CommandGrantTable::matching(std::string_view command,
                                                      CallOrigin const& from) const {
    auto found = allowed.find(command);
    if (found == allowed.end() || !from.own_page) return {};
    // A copy, since the grants that don't fit are erased from it. The rest keep their order.
    auto grants = found->second;
    std::erase_if(grants, [&](CommandGrant const& grant) {
        // In the window "main" every grant stays. Elsewhere only a "v" grant does, and only for a
        // view called "main". Both names are compared exactly, so "Main" doesn't count.
        return from.window != main_window && !(grant.main_view && from.view == main_window);
    });
    return grants;
}

bool CommandGrantTable::allows_url(std::string_view command, std::string_view url) const {
    auto found = allowed.find(command);
    // fnmatch stops at a zero character and would judge only the part before it, so such an
    // address is refused outright.
    if (found == allowed.end() || url.contains('\0')) return false;
    auto matches = [text = std::string(url)](Value const& entry) {
        auto const* pattern = entry["url"].text();
        return pattern && fnmatch(pattern->str().c_str(), text.c_str(), 0) == 0;
    };
    // One scope that allows the address is enough, and a denial counts only within its own scope.
    // The origin plays no part here; admits looks at that.
    return std::ranges::any_of(found->second, [&](CommandGrant const& grant) {
        // A grant without a scope allows no address, so a command that has only such grants gets
        // false.
        if (!grant.scope) return false;
        // Throws if the scope isn't registered, so each digit in the rows needs an entry from
        // command_grants.
        auto const& [allow, deny] = command_scopes.at(*grant.scope);
        return std::ranges::any_of(allow, matches) && std::ranges::none_of(deny, matches);
    });
}

CommandGrantTable command_grants(PermissionManifest const& core_api) {
    CommandGrantTable table;
    for (auto const& row : rows) add_plugin(table, row);
    // Every name in the default set must be among the permissions, or at throws. If two of them
    // allow the same command, it is entered once.
    for (auto const& permission : core_api.default_set)
        for (auto const& command : core_api.permissions.at(permission).allowed)
            table.allowed.emplace(fmt::format("plugin:mihomo|{}", command), read_grants("v"));

    // The numbers must agree with the digits in the rows: 1 to 5 for the http commands, 6 for
    // open_url.
    for (ScopeId http = 1; http <= 5; ++http)
        table.command_scopes[http] = addresses("https://*/*", "http://*/*");
    table.command_scopes[6] = addresses("http://*", "https://*");
    table.global_scopes["fs"] = file_scope();
    return table;
}

}  // namespace tolmo
