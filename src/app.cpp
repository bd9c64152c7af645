#include "app.h"

#include <csignal>
#include <cstring>

#include <unistd.h>

#include "app_services.h"
#include "base/print_error.h"
#include "base/quoted_for_shell.h"
#include "brask-tolmo-i18n/translation.h"
#include "brask-tolmo-logging/log.h"
#include "cmd/commands.h"
#include "core/backup/scratch_folder.h"
#include "core/instance/startup_log.h"
#include "core/owner_identity/data_root_owner.h"
#include "core/window/main_window.h"
#include "ipc/dispatch.h"
#include "platform/child.h"
#include "platform/desktop_entry.h"
#include "platform/memory.h"
#include "platform/processes.h"
#include "shell/session_end.h"
#include "startup.h"
#include "type_export/signature.h"
#include "utils/deep_link.h"
#include "utils/dirs.h"
#include "utils/home_entries.h"
#include "utils/log_retention.h"
#include "utils/stale_saves.h"

namespace tolmo {

namespace {

// Forwards what the desktop tells the program to its services.
class App final : private ShellEvents {
public:
    App(Shell& shell, Instance& instance, AppContext context, std::optional<LaunchedCore> early_core,
        std::string_view first_argument);

    // Returns the exit code.
    int run() {
        auto const code = services_.shell.run(*this);
        return code == restart_exit_code && services_.quit.is_final() ? 0 : code;
    }

private:
    void on_ready() override;
    void on_call(PageCall call) override { commands_.handle(std::move(call)); }
    bool on_exit_wanted(std::optional<int> code) override;
    void on_quit(std::move_only_function<void()> refused) override;
    void on_exit() override;
    bool on_close_wanted(Window& window) override;
    void on_focus(Window& window, bool gained) override;
    void on_page_loaded(Window& window) override;
    void on_page_failed(Window& window) override;
    void on_tray_click() override { services_.actions.on_tray_click(); }
    void on_menu_open() override;
    void on_menu_item(Text id, TrayIcon::Payload payload) override {
        services_.actions.on_menu_item(std::move(id), std::move(payload));
    }
    void on_key(std::string shortcut, bool pressed) override {
        services_.hotkey.on_shortcut(shortcut, pressed);
    }
    void on_missing_menu_item() override { services_.actions.on_missing_menu_item(); }
    void on_notification_click() override { services_.actions.on_notification_click(); }
    void on_links(std::vector<std::string> urls) override;

    Result<> start_logging();
    void tell_of_old_data_folders();

    AppServices services_;
    CommandDescriptions const descriptions_ = collect_command_descriptions(all_commands(), Plugins::left_out);
    CommandDispatch commands_;
    Tasks tasks_{services_.pool};
};

App::App(Shell& shell, Instance& instance, AppContext context, std::optional<LaunchedCore> early_core,
         std::string_view first_argument)
    : services_(shell, instance, std::move(context), std::move(early_core)),
      commands_(services_.context.grants, services_.registry, all_commands(), services_.pool) {
    if (!services_.home_is_ready) log_failure(LogCategory::Setup, services_.home_is_ready.failure());
    if (auto started = start_logging(); !started)
        log_error(LogCategory::Setup, "Failed to init work dir/logger: {}", started.failure().full());
    if (services_.home_is_ready)
        tasks_.run([this](Wait const&) {
            clean_old_logs(value_of<&ITolmo::auto_log_clean>(*services_.config.settings.data()));
        });
    log_debug(LogCategory::Setup, "开始应用初始化...");
    log_debug(LogCategory::Setup, "初始化窗口状态管理...");
    if (is_deep_link(first_argument)) on_links({std::string(first_argument)});
}

Result<> App::start_logging() {
    auto settings = services_.config.settings.latest();
    return services_.logs.init({.level = settings->get_log_level(),
                                .app_logs_dir = TRY(app_logs_dir()),
                                .sidecar_logs_dir = TRY(sidecar_logs_dir()),
                                .rotation = settings->log_rotation()});
}

// The notice holds the command that deletes them, since that takes the rights of root.
void App::tell_of_old_data_folders() {
    auto const home = app_home_dir();
    if (!home) return;
    std::string command;
    for (auto const& folder : remove_old_data_roots(*home))
        command += " " + quoted_for_shell(folder.native());
    if (!command.empty())
        services_.events.post_notice_once_loaded(NoticeStatus::DataFolderOldCopyLeft, "sudo rm -r" + command);
}

void App::on_ready() {
    log_info(LogCategory::System, "应用就绪");
    services_.app_ready = true;
    tasks_.run([this](Wait const&) { tell_of_old_data_folders(); });
    tasks_.run([this](Wait const& wait) { resolve_setup(services_, tasks_, wait); });
    tasks_.run([this](Wait const& wait) {
        auto registered = add_menu_entry();
        for (auto scheme : deep_link_schemes)
            if (registered) registered = register_url_scheme(scheme, wait);
        if (!registered) log_failure(LogCategory::Setup, registered.failure());
    });
}

void App::on_links(std::vector<std::string> urls) {
    if (!urls.empty()) services_.links.open(std::move(urls.front()));
}

// The core chooses nodes by itself too, and doesn't tell.
void App::on_menu_open() {
    services_.tray.refresh_soon();
    services_.reconciler.check_soon();
}

void App::on_page_loaded(Window& window) {
    if (window.settings().label != main_window) return;
    on_main_window_page_load(window);
    services_.hotkey.set_suspended(false);
    services_.events.on_page_loaded();
    services_.usable_runtime.tell_of_fallback();
}

// The next time that the user asks for the window, it is a new one.
void App::on_page_failed(Window&) {
    services_.edits.mark(false);  // they have gone with the page
    tasks_.run([this](Wait const& wait) {
        services_.lightweight.entry_lightweight_mode_internal(wait);
        if (services_.shell.is_outdated()) return services_.lightweight.show_window(wait);
        log_error(LogCategory::Window, "The page's process ends whenever it is started");
        services_.shell.post([this] {
            services_.shell.desktop().ask(
                {.title = "Nimbro", .text = std::string(translate("window.cannotOpen"))}, [](auto&&) {});
        });
    });
}

// The program goes on without it; its place is then in the tray.
bool App::on_close_wanted(Window& window) {
    if (window.settings().label != main_window || services_.exiting) return true;
    window.hide();
    services_.lightweight.on_close_wanted();
    services_.trim_memory_soon();
    return false;
}

void App::on_focus(Window& window, bool gained) {
    if (window.settings().label != main_window) return;
    services_.hotkey.on_focus(gained);
    if (!gained) return services_.trim_memory_soon();  // the page's answers may have been large
    services_.lightweight.on_focus_gained();
    services_.reconciler.check_soon();
}

bool App::on_exit_wanted(std::optional<int> code) {
    if (code) return true;
    if (!services_.exiting && !services_.lightweight.is_in_lightweight_mode()) on_quit([] {});
    return false;
}

// The loop goes on meanwhile: the core's stop may wait for a thread that asks the loop.
void App::on_quit(std::move_only_function<void()> refused) {
    tasks_.run([this, refused = std::move(refused)](Wait const& wait) mutable {
        if (!services_.quit.quit(wait)) refused();
    });
}

void App::on_exit() {
    services_.quit.on_exit();
    log_info(LogCategory::System, "Application exited");
    send_log_events_to({}, LogLevel::Off);  // tasks run on until the process ends
    services_.logs.flush_log_writers();
}

void repair_data_folder_owner() {
    auto const home = app_home_dir();
    if (auto repaired = home ? ensure_app_data_root_owner(*home) : home.failure(); !repaired)
        print_error("[brask-tolmo] 应用数据目录所有权修复失败: {}\n", repaired.failure().full());
}

// Returns only if the program can't be started anew.
int restart(std::vector<std::string> arguments) {
    std::erase_if(arguments, is_deep_link);  // the user has been asked about it
    write_startup_log(replace_own_process(std::move(arguments)));
    return 1;
}

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr bool looks_for_leaks = true;
#else
constexpr bool looks_for_leaks = false;
#endif

}  // namespace

std::vector<std::string> take_arguments(int count, char** arguments) {
    std::vector<std::string> taken(arguments + 1, arguments + count);
    for (int i = 1; i < count; ++i)
        if (is_deep_link(arguments[i])) std::ranges::fill_n(arguments[i], std::strlen(arguments[i]), '*');
    return taken;
}

int run_program(std::vector<std::string> arguments, Frontend const& frontend, AppContext context) {
    use_one_heap();
    reap_inherited_children();      // after a restart
    std::signal(SIGPIPE, SIG_IGN);  // a peer that has gone is a failed write, not our end
    auto const first_argument = arguments.empty() ? "" : arguments.front();

    if (auto const allowed = refuse_root_in_foreign_home(); !allowed) {
        print_error("[brask-tolmo] startup failed: {}\n", allowed.failure().full());
        setenv("GSETTINGS_BACKEND", "memory", 1);  // or the message box would leave files of root's there too
        frontend.show_failure("Nimbro startup failed", allowed.failure().full());
        return 1;
    }
    repair_data_folder_owner();
    set_misplaced_entries_aside();
    auto instance = init_singleton(first_argument, Wait());
    if (!instance) {
        frontend.show_failure("Nimbro startup failed", write_startup_log(instance.failure()));
        return 1;
    }
    if (!*instance) return 0;
    remove_stale_saves();
    ScratchFolder::remove_leftovers();
    UpdateInstall::remove_old_installer();
    CoreUpgrade::remove_leftovers();
    auto early_core = launch_early_core();

    auto const shell = frontend.open_shell();
    if (!shell) {
        write_startup_log(shell.failure());
        return 1;
    }
    auto app =
        std::make_unique<App>(**shell, **instance, std::move(context), std::move(early_core), first_argument);
    auto code = app->run();

    if (looks_for_leaks) app.reset();
    // The event loop may have ended before it was told of the end of the session, which must end a restart too.
    if (code == restart_exit_code && stop_following_session_end()) code = 0;
    frontend.finish(code == restart_exit_code);
    if (code == restart_exit_code) code = restart(std::move(arguments));
    if (!looks_for_leaks) _exit(code);
    return code;
}

}  // namespace tolmo
