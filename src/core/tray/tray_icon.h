// The tray icon's picture and tooltip, which tell the way that traffic takes:
//
//     auto file = tray_icon_file(tray_icon_kind(settings, tun_capable), settings);
//     shell.tray().set_icon(TRY(decode_tray_icon(file)));
#pragma once

#include "brask-tolmo-profile/profiles.h"
#include "config/tolmo.h"
#include "shell/desktop.h"

namespace tolmo {

enum class TrayIconKind : std::uint8_t { Common, SysProxy, Tun };
constexpr auto words(TrayIconKind) {
    using enum TrayIconKind;
    return std::array{word(Common, "common", "Common"), word(SysProxy, "sysproxy", "SysProxy"),
                      word(Tun, "tun", "Tun")};
}

// TUN wins over the system proxy, but only if it can work.
TrayIconKind tray_icon_kind(ITolmo const& settings, bool tun_capable);

// The newest of the user's files for this kind in the icons folder: "sysproxy-17.png", "tun.ICO".
std::optional<std::filesystem::path> tray_icon_path(TrayIconKind kind);

struct TrayIconFile {
    std::string name;  // the kind's word for a built-in picture, else the path
    std::string bytes;
    bool operator==(TrayIconFile const&) const = default;
};

// The user's file if the settings ask for it and it can be read, else the built-in picture.
TrayIconFile tray_icon_file(TrayIconKind kind, ITolmo const& settings);
Result<TrayIcon::Icon> decode_tray_icon(TrayIconFile const& file);

// Four lines in the current language.
std::string tray_tooltip(std::string_view version, ITolmo const& settings, bool tun_capable,
                         IProfiles const& profiles);

}  // namespace tolmo
