// The user's own style sheet comes back with a backup and can be written by hand, and may hide the very setting that
// holds it. The page then goes on without it.
import { computed } from "@preact/signals";
import { call } from "../bridge.ts";
import { tell } from "../notices.ts";
import { editStyleSheet } from "../pages/settings/appearance.tsx";
import { uppermostDialog } from "../parts/dialog.tsx";
import { path } from "../route.ts";
import { settings } from "../settings.ts";
import { t } from "../texts.ts";
import { refusedStyleSheet, triedStyleSheet, usedStyleSheet } from "../theme.ts";
import { visible } from "../visibility.ts";

// Whether a click meets it, and anything is drawn there. The program looks at the picture of the page, since a style sheet
// has endless ways to make things invisible.
async function isThere(part: Element): Promise<boolean> {
    part.scrollIntoView({ block: "nearest" });
    const { left, top, right, bottom } = part.getBoundingClientRect();
    if (!part.contains(document.elementFromPoint((left + right) / 2, (top + bottom) / 2))) return false;
    return call("shows_anything", { left: left / innerWidth, top: top / innerHeight, right: right / innerWidth, bottom: bottom / innerHeight });
}

async function isUsable(): Promise<boolean> {
    const dialog = [...document.querySelectorAll("dialog")].at(-1); // beside which nothing takes a click
    const parts = dialog ? [dialog] : document.querySelectorAll("nav a[href='/settings'], main");
    for (const part of parts)
        if (!await isThere(part)) return false;
    return true;
}

const later = () => new Promise((done) => setTimeout(done, 300));

let latest = 0;

async function check() {
    const turn = ++latest;
    const css = settings.peek().theme_setting.css_injection;
    const rests = () => !css || css === refusedStyleSheet.peek() || triedStyleSheet.peek() !== undefined || !visible.peek();
    // The page may just be changing.
    for (let round = 0; round < 3; round++) {
        await later();
        if (rests() || await isUsable() || turn !== latest) return;
    }
    refusedStyleSheet.value = css!;
    tell({ tone: "warning", text: t("style_hides_page"), remedy: { label: t("edit"), run: editStyleSheet } });
}

export function guardOwnStyle() {
    const start = () => void check().catch(console.error);
    const looks = computed(() => [usedStyleSheet.value, visible.value, path.value, uppermostDialog()]);
    looks.subscribe(start);
    addEventListener("focus", start);
    addEventListener("resize", start);
}
