#include "base/files.h"
#include "brask-tolmo-sysinfo/platform.h"
#include "cmd/commands.h"
#include "shell/shell.h"
#include "utils/dirs.h"

namespace tolmo {

namespace {

Result<std::string> get_app_dir() { return shown(TRY(app_home_dir())); }

void open_devtools(Shell& shell) {
    if (auto* window = shell.window(main_window)) window->show_devtools(!window->has_devtools());
}

}  // namespace

std::span<Command const> app_commands() {
    static constexpr Command rows[] = {
        command<get_app_dir>("get_app_dir"),
        command<open_devtools>("open_devtools"),
        command<&Platform::app_version>("plugin:app|version"),
    };
    return rows;
}

}  // namespace tolmo
