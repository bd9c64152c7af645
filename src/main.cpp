// The program with its window.
#include <algorithm>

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

int run(std::vector<std::string> const& arguments) {
    // WebKit would start a thread that polls the free memory for good, even after the last window has gone.
    // Set here, since no other thread reads the environment yet.
    setenv("WEBKIT_DISABLE_MEMORY_PRESSURE_MONITOR", "1", 0);
    // In the terminal of an editor's snap, both lead to modules for other libraries.
    for (auto const* name : {"GTK_PATH", "GIO_MODULE_DIR"}) unsetenv(name);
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
