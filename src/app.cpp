#include "app.h"

#include <csignal>

#include <unistd.h>

#include "brask-tolmo-logging/log.h"
#include "cmd/commands.h"
#include "core/window/main_window.h"
#include "platform/folders.h"
#include "platform/sockets.h"
#include "utils/dirs.h"

namespace tolmo {

// Our own core, until the companion service runs it.
static corelink::MihomoConfig core_settings() {
    auto socket = sidecar_socket();
    return {.protocol = corelink::Protocol::LocalSocket,
            .socket_path = socket ? std::optional(socket->string()) : std::nullopt};
}

App::App(Shell& shell)
    : shell_(shell),
      core_(core_settings()),
      commands_(context_.grants, services(),
                {app_commands(), core_api_commands(), dns_commands(), network_commands(), notice_commands(),
                 runtime_commands(), system_commands()},
                pool_) {
    if (auto started = start_logging(); !started)
        log_error(LogCategory::Setup, "Failed to init work dir/logger: {}", started.failure().full());
}

Services App::services() {
    Services all;
    all.add(shell_);
    all.add(platform_);
    all.add(notices_);
    all.add(failures_);
    all.add(discarded_keys_);
    all.add(runtime_);
    all.add(core_);
    all.add(feeds_);
    return all;
}

Result<> App::start_logging() {
    for (auto folder : {app_home_dir, app_profiles_dir, app_logs_dir, service_logs_dir})
        TRY(make_private_folder(TRY(folder())));
    return logs_.init({.app_logs_dir = TRY(app_logs_dir()), .sidecar_logs_dir = TRY(sidecar_logs_dir())});
}

void App::on_ready() {
    log_info(LogCategory::System, "应用就绪");
    tasks_.run([this](Wait const&) { resolve_setup(); });
}

// The start-up sequence.
void App::resolve_setup() {
    create_main_window(shell_, {});
    shell_.started();
}

void App::on_page_loaded(Window& window) {
    if (window.settings().label == main_window) on_main_window_page_load(window);
}

// The program goes on in the tray.
bool App::on_close_wanted(Window& window) {
    if (window.settings().label != main_window || exiting_) return true;
    window.hide();
    return false;
}

bool App::on_exit_wanted(std::optional<int> code) {
    if (code) return true;
    if (!exiting_) on_quit([] {});
    return false;
}

void App::on_quit(std::move_only_function<void()> refused) {
    tasks_.run([this, refused = std::move(refused)](Wait const&) mutable {
        if (!quit()) refused();
    });
}

// Whether the program ends; it goes on if something can't be left as it is.
bool App::quit() {
    log_debug(LogCategory::System, "启动退出流程");
    exiting_ = true;
    shell_.exit(0);
    return true;
}

void App::on_exit() {
    exiting_ = true;
    log_info(LogCategory::System, "Application exited");
    flush_logs();
}

int run_program(Shell& shell, std::function<void()> const& last) {
    std::signal(SIGPIPE, SIG_IGN);  // a peer that has gone is a failed write, not our end
    auto app = std::make_unique<App>(shell);
    auto code = app->run();
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    app.reset();
    last();
    return code;
#else
    last();
    _exit(code);
#endif
}

}  // namespace tolmo
