#include "app.h"

#include <csignal>

#include <unistd.h>

#include "app_services.h"
#include "brask-tolmo-logging/log.h"
#include "cmd/commands.h"
#include "core/window/main_window.h"
#include "ipc/dispatch.h"
#include "resolve.h"
#include "type_export/signature.h"
#include "utils/dirs.h"
#include "utils/log_retention.h"

namespace tolmo {

namespace {

// Forwards what the desktop tells the program to its services.
class App final : private ShellEvents {
public:
    explicit App(Shell& shell);

    // Returns the exit code.
    int run() { return services_.shell.run(*this); }

private:
    void on_ready() override;
    void on_call(PageCall call) override { commands_.handle(std::move(call)); }
    bool on_exit_wanted(std::optional<int> code) override;
    void on_quit(std::move_only_function<void()> refused) override;
    void on_exit() override;
    bool on_close_wanted(Window& window) override;
    void on_page_loaded(Window& window) override;

    Result<> start_logging();
    void quit(Wait const& wait);

    AppServices services_;
    CommandDescriptions const descriptions_ = collect_command_descriptions(all_commands(), Plugins::left_out);
    CommandDispatch commands_;
    Tasks tasks_{services_.pool};
};

App::App(Shell& shell)
    : services_(shell),
      commands_(services_.context.grants, services_.registry, all_commands(), services_.pool) {
    if (!services_.home_is_ready) log_failure(LogCategory::Setup, services_.home_is_ready.failure());
    if (auto started = start_logging(); !started)
        log_error(LogCategory::Setup, "Failed to init work dir/logger: {}", started.failure().full());
    if (services_.home_is_ready)
        tasks_.run([this](Wait const&) { clean_old_logs(services_.config.settings.data()->auto_log_clean); });
}

Result<> App::start_logging() {
    auto settings = services_.config.settings.latest();
    return services_.logs.init({.level = settings->get_log_level(),
                                .app_logs_dir = TRY(app_logs_dir()),
                                .sidecar_logs_dir = TRY(sidecar_logs_dir()),
                                .rotation = settings->log_rotation()});
}

void App::on_ready() {
    log_info(LogCategory::System, "应用就绪");
    tasks_.run([this](Wait const& wait) { resolve_setup(services_, wait); });
}

void App::on_page_loaded(Window& window) {
    if (window.settings().label == main_window) on_main_window_page_load(window);
}

// The program goes on without it; its place is then in the tray.
bool App::on_close_wanted(Window& window) {
    if (window.settings().label != main_window || services_.exiting) return true;
    window.hide();
    return false;
}

bool App::on_exit_wanted(std::optional<int> code) {
    if (code) return true;
    if (!services_.exiting) on_quit([] {});
    return false;
}

// Nothing refuses.
void App::on_quit(std::move_only_function<void()>) {
    tasks_.run([this](Wait const& wait) { quit(wait); });
}

void App::quit(Wait const& wait) {
    log_debug(LogCategory::System, "启动退出流程");
    services_.exiting = true;
    // A core that hangs may hold up a change of the profiles for ever, but not our end.
    services_.config.save_all_drafts(Wait(wait, std::chrono::seconds(3)));
    services_.shell.exit(0);
}

void App::on_exit() {
    services_.exiting = true;
    log_info(LogCategory::System, "Application exited");
    services_.logs.flush_log_writers();
}

}  // namespace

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
