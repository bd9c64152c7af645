// Checks a PAC script. Load it with import(), so that the page starts without the parser.
import { javascriptLanguage } from "@codemirror/lang-javascript";
import { t } from "../../texts.ts";

// Throws with the place of the error. An empty script stands for the usual one.
export function checkPacScript(text: string) {
    if (!text.trim()) return;
    javascriptLanguage.parser.parse(text).iterate({
        enter({ type, from }) {
            if (!type.isError) return;
            const before = text.slice(0, from).split("\n");
            throw new Error(t("pac_unreadable", { place: `${before.length}:${before.at(-1)!.length + 1}` }));
        },
    });
    if (!/\bFindProxyForURL\b/.test(text)) throw new Error(t("pac_lacks_function"));
}
