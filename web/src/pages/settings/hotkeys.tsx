// Click and press. Esc cancels, Backspace clears.
import { useSignal } from "@preact/signals";
import { useEffect } from "preact/hooks";
import { call } from "../../bridge.ts";
import { changeSettings, settings } from "../../settings.ts";
import { t } from "../../texts.ts";
import { changing, custom } from "./rows.tsx";
import { combinationOf, isSameCombination, leavesTypingAlone, readHotkeys, writeHotkeys } from "./values.ts";

const functions = [
    "open_or_close_dashboard", "brask_mode_rule", "brask_mode_global", "brask_mode_direct",
    "toggle_system_proxy", "toggle_tun_mode", "entry_lightweight_mode", "reactivate_profiles", "quit",
] as const;
type HotkeyFunction = typeof functions[number];

export const hotkeyRows = functions.map((name) => custom(`hotkey_${name}`, () => <Hotkey name={name} />));

function assign(name: HotkeyFunction, keys: string) {
    const hotkeys = readHotkeys(settings.value.hotkeys);
    const taken = keys && functions.find((other) => other !== name && isSameCombination(hotkeys.get(other) ?? "", keys));
    if (taken) throw new Error(t("hotkey_taken", { keys, name: t(`hotkey_${taken}`) }));
    return changeSettings({ hotkeys: writeHotkeys(hotkeys.set(name, keys)) });
}

// A registered combination would run its function and never reach the page.
function suspendHotkeys() {
    const suspended = call("plugin:global-shortcut|unregister_all");
    return () => void suspended.then(() => call("plugin:global-shortcut|register_all")).catch(console.error);
}

function Hotkey({ name }: { name: HotkeyFunction }) {
    const state = useSignal<"idle" | "listening" | "held">("idle"); // a held key repeats, which would run it
    const listening = state.value === "listening";
    const idle = state.value === "idle";
    useEffect(() => idle ? undefined : suspendHotkeys(), [idle]);
    const keys = readHotkeys(settings.value.hotkeys).get(name);
    function onKeyDown(key: KeyboardEvent) {
        const pressed = combinationOf(key) ?? (key.key === "Backspace" ? "" : undefined);
        if (!listening || (key.key === "Tab" && !pressed)) return;
        key.preventDefault();
        if (pressed !== undefined || key.key === "Escape") state.value = "held";
        if (pressed !== undefined) void changing(`hotkey_${name}`, () => assign(name, pressed));
    }
    return (
        <>
            {(listening || (keys && !leavesTypingAlone(keys))) && <span class="hint">{t("hotkey_needs")}</span>}
            {listening && <span class="hint">{t("hotkey_help")}</span>}
            <button class="button hotkey" aria-pressed={listening} onKeyDown={onKeyDown}
                aria-label={`${t(`hotkey_${name}`)}: ${listening ? t("press_keys") : keys || t("none")}`}
                onKeyUp={() => listening || (state.value = "idle")} onBlur={() => void (state.value = "idle")}
                onClick={({ currentTarget }) => { currentTarget.focus(); state.value = "listening"; }}>
                {listening ? t("press_keys") : keys ? <kbd dir="ltr">{keys.replace("Digit", "")}</kbd> : <span class="hint">{t("none")}</span>}
            </button>
        </>
    );
}
