// The tray icon's picture and tooltip, which tell the way that traffic takes, whatever the switches ask for:
//
//     auto file = tray_icon_file(tray_icon_kind(run_state), settings);
//     shell.tray().set_icon(TRY(decode_tray_icon(file)));
#pragma once

#include "brask-tolmo-profile/profiles.h"
#include "config/tolmo.h"
#include "core/run_state_view.h"
#include "shell/desktop.h"

namespace tolmo {

enum class TrayIconKind : std::uint8_t { Common, SysProxy, Tun };
constexpr auto words(TrayIconKind) {
    using enum TrayIconKind;
    return std::array{word(Common, "common", "Common"), word(SysProxy, "sysproxy", "SysProxy"),
                      word(Tun, "tun", "Tun")};
}

// TUN wins over the system proxy.
TrayIconKind tray_icon_kind(RunStateView const& state);

// The newest of the user's files for this kind in the icons folder: "sysproxy-17.png", "tun.ICO".
std::optional<std::filesystem::path> tray_icon_path(TrayIconKind kind);

struct TrayIconFile {
    TrayIconKind kind;
    std::string name;  // the kind's word for a built-in picture, else the path
    std::string bytes;
    bool operator==(TrayIconFile const&) const = default;
};

// The user's file if the settings ask for it and it can be read, else the built-in picture.
TrayIconFile tray_icon_file(TrayIconKind kind, ITolmo const& settings);
// A user's file that is no picture gives way to the built-in one.
Result<TrayIcon::Icon> decode_tray_icon(TrayIconFile const& file);

// Four lines in the current language, and a fifth while the core carries no traffic.
std::string tray_tooltip(std::string_view version, RunStateView const& state, IProfiles const& profiles);

}  // namespace tolmo
