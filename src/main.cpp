// The program with its window.
#include <algorithm>
#include <cstdlib>
#include <map>

#include <unistd.h>

#include "app.h"
#include "context/product.h"
#include "platform/desktop_entry.h"
#include "platform/folders.h"
#include "platform/user.h"
#include "shell/gtk/error_box.h"
#include "shell/gtk/gpu.h"
#include "shell/gtk/gtk_shell.h"
#include "utils/home_entries.h"
#include "web/page_files.h"

namespace tolmo {
namespace {

Result<std::unique_ptr<GtkShell>> open_shell(bool automated) {
    return GtkShell::open({
        .name = std::string(app_name),
        .title = std::string(ProductSettings().name),
        .tray_id = "brask-tolmo-nox-tray",
        .icon = page_file("/icon.png")->content,
        .icon_file = TRY(program_icon()),
        .files = page_file,
        .page_data = TRY(home_path(HomeEntry::Page)),
        .page_cache = TRY(cache_root()) / app_name,
        .window_state = TRY(home_path(HomeEntry::WindowState)),
        .languages = ui_languages(),
        .automated = automated,
    });
}

// In the terminal of VS Code's snap, variables name the snap's own folders and modules. What each of them held before,
// mostly nothing, stands in a second one.
void leave_snap_of_vscode() {
    std::string const suffix = "_VSCODE_SNAP_ORIG";
    std::map<std::string, std::string> earlier;
    for (auto const* const* entry = environ; *entry; ++entry) {
        std::string_view const variable = *entry;
        if (auto const end = variable.find(suffix + "="); end != variable.npos)
            earlier.emplace(variable.substr(0, end), variable.substr(end + suffix.size() + 1));
    }
    for (auto const& [name, value] : earlier) {
        unsetenv((name + suffix).c_str());  // or a restart would take the earlier value for the snap's
        auto const* current = getenv(name.c_str());
        std::string_view const now = current ? current : "";
        auto const snap = now.rfind("/snap/");
        if (snap == now.npos) continue;  // the shell has set another since
        // VS Code itself may have been started in such a terminal.
        std::string const folder(now.substr(snap, now.find('/', snap + 6) - snap));  // "/snap/code"
        if (value.empty() || value.contains(folder + "/"))
            unsetenv(name.c_str());
        else
            setenv(name.c_str(), value.c_str(), 1);
    }
    // Always, since they lead to modules for other libraries.
    for (auto const* name : {"GTK_PATH", "GIO_MODULE_DIR"}) unsetenv(name);
}

int run(std::vector<std::string> const& arguments) {
    // WebKit would start a thread that polls the free memory for good, even after the last window has gone.
    // Set here, since no other thread reads the environment yet.
    setenv("WEBKIT_DISABLE_MEMORY_PRESSURE_MONITOR", "1", 0);
    leave_snap_of_vscode();
    keep_opengl_out();
    std::unique_ptr<GtkShell> shell;
    auto open = [&]() -> Result<Shell*> {
        shell = TRY(open_shell(std::ranges::count(arguments, "--automation") > 0));
        return shell.get();
    };
    return run_program(arguments, {.open_shell = open, .show_failure = show_error_box});
}

}  // namespace
}  // namespace tolmo

int main(int count, char** arguments) { return tolmo::run(tolmo::take_arguments(count, arguments)); }
