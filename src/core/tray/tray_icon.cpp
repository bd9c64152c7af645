#include "core/tray/tray_icon.h"

#include "base/ascii_lower.h"
#include "base/files.h"
#include "base/folder_tree.h"
#include "brask-tolmo-i18n/translation.h"
#include "platform/image.h"
#include "utils/dirs.h"

namespace tolmo {

// icons/tray-*.ico, embedded by the build.
extern std::string_view const tray_common_ico, tray_sysproxy_ico, tray_tun_ico;

namespace fs = std::filesystem;

TrayIconKind tray_icon_kind(ITolmo const& settings, bool tun_capable) {
    if (settings.enable_tun_mode == true && tun_capable) return TrayIconKind::Tun;
    return settings.enable_system_proxy == true ? TrayIconKind::SysProxy : TrayIconKind::Common;
}

std::optional<fs::path> tray_icon_path(TrayIconKind kind) {
    auto const folder = app_icons_dir();
    if (!folder) return std::nullopt;
    std::optional<std::pair<fs::file_time_type, fs::path>> newest;
    std::error_code unreadable;
    for (auto const& path : list_folder(*folder).value_or({})) {
        auto const extension = ascii_lower(path.extension().native());
        if (!path.filename().native().starts_with(text_of(kind)) ||
            (extension != ".png" && extension != ".ico") || !is_regular_file(path, unreadable) ||
            !path_to_string(path))
            continue;
        std::pair const found(last_write_time(path, unreadable), path);
        if (!newest || found > *newest) newest = found;
    }
    return newest.transform([](auto const& found) { return found.second; });
}

TrayIconFile tray_icon_file(TrayIconKind kind, ITolmo const& settings) {
    auto const [is_custom, built_in] = std::array{
        std::pair(settings.common_tray_icon, tray_common_ico),
        std::pair(settings.sysproxy_tray_icon, tray_sysproxy_ico),
        std::pair(settings.tun_tray_icon, tray_tun_ico),
    }[std::to_underlying(kind)];
    if (auto const path = is_custom == true ? tray_icon_path(kind) : std::nullopt)
        if (auto bytes = read_bytes(*path)) return {path->string(), bytes.take()};
    return {std::string(text_of(kind)), std::string(built_in)};
}

Result<TrayIcon::Icon> decode_tray_icon(TrayIconFile const& file) {
    auto image = TRY(decode_image(file.bytes));
    return TrayIcon::Icon{file.name, {image.width, image.height}, std::move(image.rgba)};
}

std::string tray_tooltip(std::string_view version, ITolmo const& settings, bool tun_capable,
                         IProfiles const& profiles) {
    auto on_or_off = [](bool on) { return on ? "on" : "off"; };
    auto const* profile = profiles.current_item();
    return fmt::format("Nimbro {}\n{}: {}\n{}: {}\n{}: {}", version,  //
                       translate("tray.tooltip.systemProxy"), on_or_off(settings.enable_system_proxy == true),
                       translate("tray.tooltip.tun"),
                       on_or_off(settings.enable_tun_mode == true && tun_capable),
                       translate("tray.tooltip.profile"), profile ? profile->name.value_or("None") : "None");
}

}  // namespace tolmo
