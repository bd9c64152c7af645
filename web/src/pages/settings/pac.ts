// Checks a PAC script. Load it with import(), so that the page starts without the parser.
import { javascriptLanguage } from "@codemirror/lang-javascript";
import { BrokenText } from "../../failure.ts";
import { t } from "../../texts.ts";

type SyntaxNode = ReturnType<typeof javascriptLanguage.parser.parse>["topNode"];

const names = ["VariableDefinition", "VariableName", "PropertyName"];
const noFunctions = ["Number", "String", "TemplateString", "BooleanLiteral", "null", "RegExp", "ArrayExpression", "ObjectExpression"];

// Whether a function is declared by this name, or a value given to it that may be one.
function definesFunction(name: SyntaxNode): boolean {
    if (name.parent?.name === "FunctionDeclaration") return true;
    const target = name.parent?.name === "MemberExpression" ? name.parent : name; // this.FindProxyForURL = …
    const equals = target.nextSibling;
    return equals?.name === "Equals" && !noFunctions.includes(equals.nextSibling?.name ?? "");
}

// Throws with the place of the error. An empty script stands for the usual one.
export function checkPacScript(text: string) {
    if (!text.trim()) return;
    let hasFunction = false;
    javascriptLanguage.parser.parse(text).iterate({
        enter({ type, from, to, node }) {
            hasFunction ||= names.includes(type.name) && text.slice(from, to) === "FindProxyForURL" && definesFunction(node);
            if (!type.isError) return;
            const before = text.slice(0, from).split("\n");
            throw new BrokenText(t("pac_unreadable", { place: `${before.length}:${before.at(-1)!.length + 1}` }), before.length);
        },
    });
    if (!hasFunction) throw new Error(t("pac_lacks_function"));
}
