// Reads and writes YAML. Load it with import(), so that the page starts without it.
import { COLLECTION_STYLE_FLOW, CORE_SCHEMA, eventsToAst, load, mergeTag, type Node, parseEvents, present, YAMLException } from "js-yaml";
import { BrokenText } from "./failure.ts";
import { t } from "./texts.ts";

const schema = CORE_SCHEMA.withTags(mergeTag);

function parse(text: string): unknown {
    try {
        return rootOf(text) ? load(text, { schema }) ?? {} : {};
    } catch (error) {
        const place = error instanceof YAMLException ? error.mark : undefined;
        throw place ? new BrokenText((error as Error).message, place.line + 1) : error;
    }
}

export function readMapping(text: string): Record<string, unknown> {
    const value = parse(text);
    if (typeof value !== "object" || Array.isArray(value)) throw new Error(t("no_mapping"));
    return value as Record<string, unknown>;
}

// What a profile's list gains and loses. A rule is its plain text; a node or group is one line of YAML.
export interface EditLists {
    prepend: string[];
    append: string[];
    delete: string[];
}

function rootOf(source: string): Node | undefined {
    return eventsToAst(parseEvents(source, {}), { source, schema })[0]?.contents ?? undefined;
}

// From the syntax tree, so that scalars keep their spelling: the password 0123 must not become 123.
function inOneLine(node: Node): string {
    if (node.kind === "scalar") return node.value;
    if (node.kind !== "alias") node.style = COLLECTION_STYLE_FLOW;
    return present([{ contents: node, directives: [] }], { schema, lineWidth: -1 }).trim();
}

export function readEditLists(text: string): EditLists {
    readMapping(text);
    const root = rootOf(text);
    const list = (name: string) => {
        const found = root?.kind === "mapping" && root.items.find(({ key }) => key.kind === "scalar" && key.value === name)?.value;
        return found && found.kind === "sequence" ? found.items.map(inOneLine) : [];
    };
    return { prepend: list("prepend"), append: list("append"), delete: list("delete") };
}

export function writeEditLists(lists: EditLists, entriesAreYaml: boolean): string {
    return Object.entries(lists).map(([name, entries]: [string, string[]]) => {
        const lines = entries.map((entry) => `\n  - ${entriesAreYaml && name !== "delete" ? entry : JSON.stringify(entry)}`);
        return `${name}:${lines.join("") || " []"}\n`;
    }).join("");
}
