#include "base/files.h"
#include "brask-tolmo-sysinfo/platform.h"
#include "cmd/commands.h"
#include "core/download.h"
#include "feat/icons.h"
#include "feat/open_files.h"
#include "feat/quit.h"
#include "shell/shell.h"
#include "utils/dirs.h"

namespace tolmo {

namespace {

Result<std::string> get_app_dir() { return shown(TRY(app_home_dir())); }

// A quit that is called off has told the page by a notice.
void exit_app(Quit& quit, Wait const& wait) { quit.quit(wait); }

void open_devtools(Shell& shell) {
    if (auto* window = shell.window(main_window)) window->show_devtools(!window->has_devtools());
}

}  // namespace

std::span<Command const> app_commands() {
    static constexpr Command rows[] = {
        command<exit_app>("exit_app"),
        command<&Quit::restart_app>("restart_app").may_fail(),
        command<get_app_dir>("get_app_dir"),
        command<open_app_dir>("open_app_dir"),
        command<open_logs_dir>("open_logs_dir"),
        command<open_core_dir>("open_core_dir"),
        command<&Icons::draw_picture>("draw_picture", {"source", "least", "most"}),
        command<&Icons::download_icon_cache>("download_icon_cache", {"url", "name"}),
        command<copy_icon_file>("copy_icon_file", {"path", "icon_info"}),
        command<open_devtools>("open_devtools"),
        command<&Platform::app_version>("plugin:app|version"),
    };
    return rows;
}

}  // namespace tolmo
