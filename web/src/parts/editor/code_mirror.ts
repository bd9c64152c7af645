// CodeMirror, set up for the page. Only editor.tsx imports it, and only when an editor opens.
import { defaultKeymap, history, historyKeymap } from "@codemirror/commands";
import { css } from "@codemirror/lang-css";
import { javascript } from "@codemirror/lang-javascript";
import { yaml } from "@codemirror/lang-yaml";
import { bracketMatching, HighlightStyle, indentOnInput, syntaxHighlighting } from "@codemirror/language";
import { search, searchKeymap } from "@codemirror/search";
import { EditorState, Transaction } from "@codemirror/state";
import { drawSelection, EditorView, highlightActiveLine, highlightActiveLineGutter, keymap, lineNumbers } from "@codemirror/view";
import { tags } from "@lezer/highlight";

const syntaxes = { yaml, javascript, css };
export type Syntax = keyof typeof syntaxes;

const colors = HighlightStyle.define([
    { tag: [tags.propertyName, tags.function(tags.variableName), tags.className], color: "var(--accent)" },
    { tag: [tags.keyword, tags.tagName, tags.labelName, tags.typeName], color: "var(--second)" },
    { tag: [tags.string, tags.regexp], color: "var(--good)" },
    { tag: [tags.number, tags.bool, tags.null], color: "var(--fair)" },
    { tag: tags.comment, color: "var(--quiet)" },
]);

const control = { border: "1px solid var(--edge)", borderRadius: "6px", background: "var(--surface)", fontSize: "13px", height: "26px" };
const look = EditorView.theme({
    "&": { height: "100%", fontSize: "13px" },
    "&.cm-focused": { outline: "none" },
    ".cm-scroller": { fontFamily: "var(--mono)" },
    ".cm-cursor": { borderColor: "var(--text-color)" },
    ".cm-gutters, .cm-panels": { background: "var(--bg-color)", color: "var(--quiet)", borderColor: "var(--line)" },
    ".cm-activeLine, .cm-activeLineGutter": { background: "color-mix(in srgb, var(--accent) 9%, transparent)" },
    ".cm-selectionBackground": { background: "color-mix(in srgb, var(--accent) 28%, transparent) !important" },
    ".cm-searchMatch": { background: "color-mix(in srgb, var(--fair) 35%, transparent)" },
    ".cm-textfield, .cm-button": control,
    ".cm-search input[type=checkbox]": { height: "auto", verticalAlign: "middle" },
});

// Tab and Escape leave the editor and its dialog, so they mean nothing else here.
const ownKeys = defaultKeymap.filter(({ key }) => key !== "Escape");

// Under a Cyrillic, Arabic or Greek layout, CodeMirror knows a shortcut by its `keyCode`, which WebKitGTK leaves at 0.
function addKeyCode(event: KeyboardEvent) {
    const isOtherAlphabet = /[^\p{Script=Latin}\p{Script=Common}]/u.test(event.key);
    if (isOtherAlphabet && !event.keyCode && event.code.startsWith("Key"))
        Object.defineProperty(event, "keyCode", { value: event.code.charCodeAt(3) });
}

export interface Options {
    text: string;
    syntax: Syntax;
    label: string;
    readOnly: boolean;
    phrases: Record<string, string>;
    onEdit(): void;
}

export function createEditor(parent: HTMLElement, { text, syntax, label, readOnly, phrases, onEdit }: Options) {
    parent.addEventListener("keydown", addKeyCode, true); // also for the search panel
    const view: EditorView = new EditorView({
        parent,
        doc: text,
        extensions: [
            lineNumbers(), highlightActiveLine(), highlightActiveLineGutter(), drawSelection(), bracketMatching(),
            history(), indentOnInput(), search({ top: true }), syntaxes[syntax](), syntaxHighlighting(colors), look,
            keymap.of([...ownKeys, ...historyKeymap, ...searchKeymap]),
            EditorState.readOnly.of(readOnly),
            EditorState.phrases.of(phrases),
            EditorView.contentAttributes.of({ "aria-label": label }),
            // "Select All" in WebKit's menu ends where the drawn lines do. Keys that mark so much also scroll.
            EditorState.transactionFilter.of((change) => {
                const { from, to } = change.newSelection.main;
                const isByMenu = change.annotation(Transaction.userEvent) === "select" && !change.scrollIntoView;
                const isAllDrawn = isByMenu && from === 0 && to === view.viewport.to + 1;
                return isAllDrawn ? [change, { selection: { anchor: 0, head: change.newDoc.length } }] : change;
            }),
            // While that menu is open, CodeMirror has lost the selection, and WebKit would copy only what is drawn. An update finds it again.
            EditorView.domEventObservers({ copy: () => view.update([]), cut: () => view.update([]) }),
            EditorView.updateListener.of(({ docChanged }) => docChanged && onEdit()),
        ],
    });
    return {
        text: () => view.state.doc.toString(),
        replace: (insert: string) => view.dispatch({ changes: { from: 0, to: view.state.doc.length, insert } }),
        showLine(number: number) {
            const { from } = view.state.doc.line(Math.min(number, view.state.doc.lines));
            view.dispatch({ selection: { anchor: from }, effects: EditorView.scrollIntoView(from, { y: "center" }) });
            view.focus();
        },
        focus: () => view.focus(),
        destroy: () => view.destroy(),
    };
}
