// Light or dark, and the user's own colours, font and style sheet.
import { computed, effect, signal } from "@preact/signals";
import { call } from "./bridge.ts";
import { withPictures } from "./pictures.ts";
import { settings } from "./settings.ts";

// The variable of style.css that each of the user's colours replaces.
export const themeColors = {
    primary_color: "--accent",
    secondary_color: "--second",
    primary_text: "--text-color",
    secondary_text: "--quiet",
    info_color: "--info",
    error_color: "--bad",
    warning_color: "--fair",
    success_color: "--good",
} as const;
export type ThemeColor = keyof typeof themeColors;

// A style sheet that is tried before it is stored: it may hide the whole page.
export const triedStyleSheet = signal<string | undefined>(undefined);
// The style sheet that hides the page, and is left out until it is another.
export const refusedStyleSheet = signal<string | undefined>(undefined);
// The style sheet that the page has now.
export const usedStyleSheet = signal("");

// The colour, or the nearest one that can be read: it is chosen in one theme and used in both. Text stands on the page's
// grounds, also where these are tinted with its own colour, and lies in the ground's colour on buttons.
function readable(color: string): string {
    const style = getComputedStyle(document.documentElement);
    const grounds = ["--surface", "--bg-color"].map((name) => style.getPropertyValue(name));
    const ink = luminance(grounds[0]!) > 0.18 ? "black" : "white";
    const isReadable = (color: string) => grounds.every((ground) => contrast(color, `color-mix(in srgb, ${color} 13%, ${ground})`) >= 4.5);
    const shares = Array.from({ length: 20 }, (_, at) => at * 5);
    return shares.map((share) => share ? `color-mix(in srgb, ${ink} ${share}%, ${color})` : color).find(isReadable) ?? ink;
}

// Of a colour on a ground: from 1 to 21, as WCAG defines it. Takes any colour of CSS, transparent ones too.
function contrast(color: string, ground: string): number {
    const [lighter, darker] = [luminance(ground, color), luminance(ground)].sort((a, b) => b - a) as [number, number];
    return (lighter + 0.05) / (darker + 0.05);
}

function luminance(...layers: string[]): number {
    const context = document.createElement("canvas").getContext("2d")!;
    for (const color of layers) {
        context.fillStyle = color;
        context.fillRect(0, 0, 1, 1);
    }
    const [red = 0, green = 0, blue = 0] = [...context.getImageData(0, 0, 1, 1).data].map((part) => {
        const share = part / 255;
        return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
    });
    return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

const chosen = computed(() => {
    const mode = settings.value.theme_mode;
    return mode === "light" || mode === "dark" ? mode : null;
});

export function followTheme() {
    const root = document.documentElement;
    const desktop = matchMedia("(prefers-color-scheme: dark)");
    const desktopIsDark = signal(desktop.matches);
    desktop.addEventListener("change", () => void (desktopIsDark.value = desktop.matches));

    // The program has painted the page before the style sheet was there.
    document.body.removeAttribute("style");
    const injected = document.head.appendChild(document.createElement("style"));

    const wanted = computed(() => {
        const own = settings.value.theme_setting.css_injection ?? "";
        return triedStyleSheet.value ?? (own === refusedStyleSheet.value ? "" : own);
    });
    wanted.subscribe((css) => {
        usedStyleSheet.value = css; // without its pictures, which can take a while
        void withPictures(css).then((complete) => wanted.peek() === css && (usedStyleSheet.value = complete));
    });
    effect(() => void (injected.textContent = usedStyleSheet.value));
    effect(() => void call("plugin:window|set_theme", { value: chosen.value }).catch(console.error));
    const shown = computed(() => chosen.value ?? (desktopIsDark.value ? "dark" : "light"));
    const look = computed(() => JSON.stringify([shown.value, settings.value.theme_setting]));
    look.subscribe(() => {
        const theme = settings.value.theme_setting;
        root.dataset.theme = shown.value;
        root.removeAttribute("style");
        for (const [name, variable] of Object.entries(themeColors)) {
            const color = theme[name as ThemeColor];
            if (color && CSS.supports("color", color)) root.style.setProperty(variable, readable(color));
        }
        if (theme.font_family) root.style.setProperty("--font", `${theme.font_family}, sans-serif`);
    });
}
