// Checks a PAC script. Load it with import(), so that the page starts without the parser.
import { javascriptLanguage } from "@codemirror/lang-javascript";
import { t } from "../../texts.ts";

const names = ["VariableDefinition", "VariableName", "PropertyName"]; // not those in comments and texts

// Throws with the place of the error. An empty script stands for the usual one.
export function checkPacScript(text: string) {
    if (!text.trim()) return;
    let hasFunction = false;
    javascriptLanguage.parser.parse(text).iterate({
        enter({ type, from, to }) {
            hasFunction ||= names.includes(type.name) && text.slice(from, to) === "FindProxyForURL";
            if (!type.isError) return;
            const before = text.slice(0, from).split("\n");
            throw new Error(t("pac_unreadable", { place: `${before.length}:${before.at(-1)!.length + 1}` }));
        },
    });
    if (!hasFunction) throw new Error(t("pac_lacks_function"));
}
