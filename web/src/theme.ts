// Light or dark. The program's own script has painted the right one before the page was there;
// this follows the desktop when it changes and the user has chosen neither.
import { computed, effect, signal } from "@preact/signals";

type Mode = "light" | "dark" | "system";
declare global {
    interface Window {
        __TOLMO_INITIAL_THEME_MODE?: Mode;
    }
}

export const mode = signal<Mode>("system");
const desktopIsDark = signal(false);
const theme = computed(() => (mode.value === "system" ? (desktopIsDark.value ? "dark" : "light") : mode.value));

export function followTheme() {
    const desktop = matchMedia("(prefers-color-scheme: dark)");
    desktopIsDark.value = desktop.matches;
    desktop.addEventListener("change", () => void (desktopIsDark.value = desktop.matches));
    mode.value = window.__TOLMO_INITIAL_THEME_MODE ?? "system";
    effect(() => {
        const root = document.documentElement;
        root.dataset.theme = theme.value;
        root.removeAttribute("style"); // the program's first paint; from here on the style sheet knows
        document.body.removeAttribute("style");
    });
}
