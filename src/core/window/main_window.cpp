#include "core/window/main_window.h"

#include "brask-tolmo-logging/log.h"

namespace tolmo {

namespace {

constexpr Color dark_background{0x2e, 0x30, 0x3d};
constexpr Color light_background{0xf5, 0xf5, 0xf5};
constexpr Size default_size{940, 700};
constexpr Size least_size{520, 520};

// Paints the right theme before the web interface has loaded, so that the window doesn't flash.
constexpr std::string_view theme_script = R"js(
    (() => {
        console.log("[theme] choosing the first colours");
        const fallback = { darkBg: "#2E303D", lightBg: "#F5F5F5" };
        const given = window.__TOLMO_INITIAL_THEME_COLORS;
        const isWhole = typeof given?.darkBg === "string" && typeof given?.lightBg === "string";
        const colors = isWhole ? given : fallback;

        let prefersDark = false;
        try {
            prefersDark = window.matchMedia("(prefers-color-scheme: dark)").matches;
        } catch (error) {
            console.warn("[theme] the desktop's theme is unknown", error);
        }
        const mode = window.__TOLMO_INITIAL_THEME_MODE;
        const theme = mode === "dark" || mode === "light" ? mode : prefersDark ? "dark" : "light";
        const textColor = theme === "dark" ? "#ffffff" : "#333";

        const root = document.documentElement;
        root.dataset.theme = theme;
        root.style.setProperty("--bg-color", theme === "dark" ? colors.darkBg : colors.lightBg);
        root.style.setProperty("--text-color", textColor);
        root.style.colorScheme = theme;
        root.style.color = textColor;
        const paintBody = () => { document.body.style.color = textColor; };
        if (document.body) paintBody();
        else document.addEventListener("DOMContentLoaded", paintBody, { once: true });

        try {
            localStorage.setItem("tolmo-theme-mode-cache", theme);
        } catch (error) {
            console.warn("[theme] the theme can't be remembered", error);
        }
        console.log("[theme] painted", theme);
    })();
)js";

std::string initial_script(std::string_view mode) {
    return fmt::format(R"js(
    window.__TOLMO_INITIAL_THEME_MODE = "{}";
    window.__TOLMO_INITIAL_THEME_COLORS = {{
        darkBg: "#2E303D",
        lightBg: "#F5F5F5"
    }};{})js",
                       mode, theme_script);
}

WindowSettings settings_for(MainWindowLook const& look, bool desktop_is_light) {
    auto theme = look.theme_mode == "dark"    ? Theme::Dark
                 : look.theme_mode == "light" ? Theme::Light
                                              : Theme::System;
    bool is_light = theme == Theme::Light || (theme == Theme::System && desktop_is_light);
    return {
        .label = std::string(main_window),
        .title = "Nimbro",
        .page = look.start_page,
        .size = default_size,
        .least_size = least_size,
        .visible = false,
        .theme = theme,
        .background = is_light ? light_background : dark_background,
        .script = initial_script(theme == Theme::System ? "system" : *look.theme_mode),
    };
}

// Some desktops remember a size that is too small to use.
void fix_main_window_size(Window& window) {
    auto size = window.outer_size();
    if (size.width >= least_size.width && size.height >= least_size.height) return;
    window.resize(default_size);
    window.center();
}

}  // namespace

bool create_main_window(Shell& shell, bool should_create, MainWindowLook const& look) {
    log_debug(LogCategory::Window, "开始创建主窗口, should_create={}", should_create);
    if (!should_create) return false;
    auto created = shell.ask([&]() -> Result<> {
        auto* window = TRY(shell.create_window(settings_for(look, shell.desktop().is_light())));
        fix_main_window_size(*window);
        return {};
    });
    if (!created) {
        log_error(LogCategory::Window, "新窗口创建失败: {}", created.failure().message());
        return false;
    }
    log_info(LogCategory::Window, "新窗口创建成功，等待前端渲染后显示");
    return true;
}

void on_main_window_page_load(Window& window) {
    window.show();
    window.focus();
}

}  // namespace tolmo
