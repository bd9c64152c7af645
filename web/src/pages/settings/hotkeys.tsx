// Click and press. Esc cancels, Backspace clears.
import { useSignal } from "@preact/signals";
import { changeSettings, settings } from "../../settings.ts";
import { t } from "../../texts.ts";
import { changing, custom } from "./rows.tsx";
import { combinationOf, isSameCombination, readHotkeys, writeHotkeys } from "./values.ts";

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

function Hotkey({ name }: { name: HotkeyFunction }) {
    const listening = useSignal(false);
    const keys = readHotkeys(settings.value.hotkeys).get(name);
    function onKeyDown(key: KeyboardEvent) {
        const pressed = combinationOf(key) ?? (key.key === "Backspace" ? "" : undefined);
        if (!listening.value || (key.key === "Tab" && !pressed)) return;
        key.preventDefault();
        if (pressed !== undefined || key.key === "Escape") listening.value = false;
        if (pressed !== undefined) void changing(`hotkey_${name}`, () => assign(name, pressed));
    }
    return (
        <>
            {listening.value && <span class="hint">{t("hotkey_help")}</span>}
            <button class="button hotkey" aria-pressed={listening.value} onKeyDown={onKeyDown} onBlur={() => void (listening.value = false)}
                onClick={({ currentTarget }) => { currentTarget.focus(); listening.value = true; }}>
                {listening.value ? t("press_keys") : keys ? <kbd dir="ltr">{keys.replace("Digit", "")}</kbd> : <span class="hint">{t("none")}</span>}
            </button>
        </>
    );
}
