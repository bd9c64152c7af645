/*
 * Gives the page access to the desktop: file dialogs, the clipboard, addresses to open, the theme,
 * hotkeys and the main window. The functions reach the desktop through Shell. Where an answer
 * comes by callback, await_callback passes one on and waits for its value, so the command itself
 * reads like a plain call. Both functions that open an address ask context.grants first and fail
 * if it refuses.
 */
#include "base/mask.h"
#include "cmd/commands.h"
#include "context/app_context.h"
#include "core/hotkey.h"
#include "core/instance/instance_server.h"
#include "core/lightweight.h"
#include "core/notify/page_events.h"
#include "http/url.h"
#include "shell/await_callback.h"
#include "utils/dirs.h"

namespace tolmo {

namespace {

// A named group of file extensions as the page sends it; choose_file copies each into the dialog's
// own list.
struct DialogFilter {
    std::string name;
    std::vector<std::string> extensions;

    static constexpr auto fields =
        std::array{field<&DialogFilter::name>(), field<&DialogFilter::extensions>()};
};

// One body serves both dialogs: desktop_commands registers it once with Open and once with Save,
// under two names.
template <Dialog::Kind kind>
Result<std::optional<std::string>> choose_file(Shell& shell, Wait const& wait,
                                               std::optional<std::string> title,
                                               std::optional<std::string> default_path,
                                               std::optional<std::vector<DialogFilter>> filters) {
    Dialog dialog{.kind = kind, .title = title.value_or(""), .text = default_path.value_or("")};
    if (filters)
        for (auto const& [name, extensions] : *filters) dialog.filters.push_back({name, extensions});
    // The dialog is moved into the request, so the lambda may run only once.
    auto paths = TRY(await_callback<std::vector<std::string>>(
        shell, wait, [&](auto answered) { shell.desktop().ask(std::move(dialog), std::move(answered)); }));
    // No path means that nothing was chosen, which is a success without a value and not a failure.
    // Of several paths the first is returned.
    if (paths.empty()) return std::nullopt;
    return TRY(path_to_string(paths.front()));
}

Result<> write_clipboard(Shell& shell, std::string text) { return shell.desktop().copy(std::move(text)); }

Result<std::string> read_clipboard(Shell& shell, Wait const& wait) {
    // The inner optional keeps a clipboard without text apart from a failure of the waiting
    // itself. Both end as failures, but only the first gets the message below.
    auto text = TRY(await_callback<std::optional<std::string>>(
        shell, wait, [&](auto received) { shell.desktop().paste(std::move(received)); }));
    if (!text) return fail("the clipboard holds no text");
    return *std::move(text);
}

Result<> open_url(Shell& shell, AppContext& context, std::string url) {
    // open_secret_url asks with this same command name, so one set of grants governs both
    // commands. An address granted to one is granted to the other.
    if (!context.grants.allows_url("plugin:opener|open_url", url))
        return fail("Not allowed to open url {}", url);
    return shell.desktop().open(url);
}

// For an address with a secret in it.
Result<> open_secret_url(Shell& shell, AppContext& context, InstanceServer& server, std::string const& url) {
    // The check and the opening both use the parsed address's text, not the page's spelling, so
    // what was allowed is what gets opened.
    auto const parsed = TRY(http::parse_url(url));
    // The message shows the masked address, unlike the one in open_url, because a failure's text
    // goes back to the page.
    if (!context.grants.allows_url("plugin:opener|open_url", parsed.text()))
        return fail("Not allowed to open url {}", mask_url(url));
    // The desktop is given what the instance server returns for the address, not the address with
    // its secret.
    return shell.desktop().open(server.hide_url(parsed.text()));
}

// The enumerators' names are the words the page sends, so renaming one changes what the command
// accepts.
enum class ChosenTheme : std::uint8_t { light, dark };
constexpr auto words(ChosenTheme) { return words_as_named<ChosenTheme>(); }

void set_theme(Shell& shell, std::optional<ChosenTheme> value) {
    // No value from the page means that the theme follows the system.
    shell.desktop().use_theme(!value                       ? Theme::System
                              : value == ChosenTheme::dark ? Theme::Dark
                                                           : Theme::Light);
}

// The page knows this pair as unregister_all and register_all; here they only switch one suspended
// state on and off.
void suspend_hotkeys(Hotkey& hotkey) { hotkey.set_suspended(true); }
void resume_hotkeys(Hotkey& hotkey) { hotkey.set_suspended(false); }

void entry_lightweight_mode(Lightweight& lightweight, Wait const& wait) {
    lightweight.entry_lightweight_mode_internal(wait);
}

void announce(Shell& shell, std::string const& text) {
    // Without a main window the text is dropped, and the command still succeeds.
    if (auto* window = shell.window(main_window)) window->announce(text);
}

// In a part of the window, given from 0 to 1.
Result<bool> shows_anything(Shell& shell, Wait const& wait, double left, double top, double right,
                            double bottom) {
    // The part from 0, 0 to 0.5, 1 is the left half of the window.
    return await_callback<bool>(shell, wait, [&](auto answer) {
        auto* window = shell.window(main_window);
        // Each branch has to answer, since await_callback waits for it. With no window there is
        // nothing to look at, so the lambda answers true itself.
        if (window)
            window->look_at({left, top, right, bottom}, std::move(answer));
        else
            answer(true);
    });
}

// What not every desktop has.
struct DesktopFacilities {
    bool tray;         // a panel shows the icon
    bool global_keys;  // hotkeys work whichever program has the focus

    // The names in quotes are what the page sees: global_keys goes out as "globalKeys".
    static constexpr auto fields = std::array{
        field<&DesktopFacilities::tray>("tray"),
        field<&DesktopFacilities::global_keys>("globalKeys"),
    };
};

// Both are asked for at each call, so the page sees a change when it asks again.
DesktopFacilities get_desktop_facilities(Shell& shell) {
    return {.tray = shell.tray().shown(), .global_keys = shell.keys().work_everywhere()};
}

}  // namespace

std::span<Command const> desktop_commands() {
    static constexpr Command rows[] = {
        command<entry_lightweight_mode>("entry_lightweight_mode").may_fail(),
        command<&UnsavedEdits::mark>("mark_unsaved_edits", {"unsaved"}),
        command<announce>("announce", {"text"}),
        command<shows_anything>("shows_anything", {"left", "top", "right", "bottom"}),
        command<&PageEvents::take_picked_group>("take_picked_group"),
        command<get_desktop_facilities>("get_desktop_facilities"),
        command<choose_file<Dialog::Kind::Open>>("plugin:dialog|open", {"title", "default_path", "filters"})
            .fails_as_text(),
        command<choose_file<Dialog::Kind::Save>>("plugin:dialog|save", {"title", "default_path", "filters"})
            .fails_as_text(),
        command<write_clipboard>("plugin:clipboard-manager|write_text", {"text"}).fails_as_text(),
        command<read_clipboard>("plugin:clipboard-manager|read_text").fails_as_text(),
        command<suspend_hotkeys>("plugin:global-shortcut|unregister_all"),
        command<resume_hotkeys>("plugin:global-shortcut|register_all"),
        command<open_url>("plugin:opener|open_url", {"url"}).fails_as_text(),
        command<open_secret_url>("open_secret_url", {"url"}).fails_as_text(),
        command<set_theme>("plugin:window|set_theme", {"value"}),
    };
    return rows;
}

}  // namespace tolmo
