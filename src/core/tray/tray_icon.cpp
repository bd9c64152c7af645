/*
 * Chooses the tray's picture from the run state and words its tooltip. The state gives a kind, the
 * kind and the settings give a file with its bytes, and decode_tray_icon() turns these into
 * pixels. A custom picture that is missing, unreadable or undecodable gives way to the embedded
 * one at whichever step notices it, so only a failure of the embedded picture reaches the caller.
 */
#include "core/tray/tray_icon.h"

#include "base/ascii_lower.h"
#include "base/files.h"
#include "base/folder.h"
#include "brask-tolmo-i18n/translation.h"
#include "brask-tolmo-logging/log.h"
#include "platform/image.h"
#include "utils/dirs.h"

namespace tolmo {

// icons/tray-*.ico, embedded by the build.
extern std::string_view const tray_common_ico, tray_sysproxy_ico, tray_tun_ico;

namespace fs = std::filesystem;

namespace {

TrayIconFile built_in_file(TrayIconKind kind) {
    // Indexed by the kind's value, so the order must match TrayIconKind: Common is 0, SysProxy 1
    // and Tun 2.
    constexpr std::string_view const* pictures[] = {&tray_common_ico, &tray_sysproxy_ico, &tray_tun_ico};
    // The kind's word as a name marks the picture as built in; decode_tray_icon() relies on it.
    return {kind, std::string(text_of(kind)), std::string(*pictures[std::to_underlying(kind)])};
}

}  // namespace

TrayIconKind tray_icon_kind(RunStateView const& state) {
    if (state.tun_active) return TrayIconKind::Tun;
    return state.system_proxy_active && !state.system_proxy_ignored ? TrayIconKind::SysProxy
                                                                    : TrayIconKind::Common;
}

std::optional<fs::path> tray_icon_path(TrayIconKind kind) {
    auto const folder = app_icons_dir();
    if (!folder) return std::nullopt;
    std::optional<std::pair<fs::file_time_type, fs::path>> newest;
    std::error_code unreadable;
    for (auto const& path : list_folder(*folder).value_or({})) {
        // Only the extension is compared in lower case; the start of the name must match exactly.
        auto const extension = ascii_lower(path.extension().native());
        if (!path.filename().native().starts_with(text_of(kind)) ||
            (extension != ".png" && extension != ".ico") || !is_regular_file(path, unreadable) ||
            !path_to_string(path))
            continue;
        // Pairs compare the time first, then the path. With equal times "sysproxy-9.png" beats
        // "sysproxy-17.png", since text order decides. A time that can't be read becomes the
        // earliest possible one, so such a file loses to others.
        std::pair const found(last_write_time(path, unreadable), path);
        if (!newest || found > *newest) newest = found;
    }
    return newest.transform([](auto const& found) { return found.second; });
}

TrayIconFile tray_icon_file(TrayIconKind kind, ITolmo const& settings) {
    // Listed in the order of TrayIconKind as well. A setting that was never made is not equal to
    // true and so means the built-in picture.
    auto const is_custom = std::array{settings.common_tray_icon, settings.sysproxy_tray_icon,
                                      settings.tun_tray_icon}[std::to_underlying(kind)];
    if (auto const path = is_custom == true ? tray_icon_path(kind) : std::nullopt)
        if (auto bytes = read_bytes(*path)) return {kind, path->string(), bytes.take()};
    return built_in_file(kind);
}

Result<TrayIcon::Icon> decode_tray_icon(TrayIconFile const& file) {
    auto image = decode_image(file.bytes);
    // Ends after one more call at most, because the built-in file's name is the kind's word. If
    // that one can't be decoded either, its failure is returned.
    if (!image && file.name != text_of(file.kind)) {
        log_warn(LogCategory::Tray, "{} is not used: {}", file.name, image.failure().message());
        return decode_tray_icon(built_in_file(file.kind));
    }
    TRY(image);
    return TrayIcon::Icon{file.name, {image->width, image->height}, std::move(image->rgba)};
}

std::string tray_tooltip(std::string_view version, RunStateView const& state, IProfiles const& profiles) {
    auto on_or_off = [](bool on) { return on ? "on" : "off"; };
    auto const* profile = profiles.current_item();
    auto const loading = translate("tray.loadingProviders");
    auto const ignored = translate("notifications.systemProxyIgnored.body");
    // The optional parts bring their own line break, so nothing trails when they are empty; if
    // both apply, the ignored proxy comes first. "None" stands for no current profile as well as
    // for one without a name.
    return fmt::format("Nimbro {}\n{}: {}\n{}: {}\n{}: {}{}{}", version,  //
                       translate("tray.tooltip.systemProxy"), on_or_off(state.system_proxy_active),
                       translate("tray.tooltip.tun"), on_or_off(state.tun_active),
                       translate("tray.tooltip.profile"), profile ? profile->name.value_or("None") : "None",
                       state.system_proxy_ignored ? fmt::format("\n{}", ignored) : "",
                       state.loading_providers ? fmt::format("\n{}", loading) : "");
}

}  // namespace tolmo
