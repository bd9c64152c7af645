// A name of which, where it doesn't fit, these parts show: its beginning, the word that tells it from the others beside it,
// and the end, in which nodes have their number and rate.
//
//     const differences = differencesOf(names);
//     <CutName name={name} differsAt={differences.get(name)} />       🇸🇬 Singapore 02 | Pre…GP | x2
//
// What stands `behind` it gives way first.
import type { ComponentChildren } from "preact";
import { useLayoutEffect, useRef } from "preact/hooks";

const characters = new Intl.Segmenter();
const kept = 7;
const joinsLetters = /[\p{Script=Arabic}\p{Script=Hebrew}]/u; // or runs from the right: parts would stand in the wrong order
const searched = 64; // a name can be as long as its author likes
const wordBefore = /(?:\p{Nd}+|[\p{Script=Latin}\p{Script=Cyrillic}]+)$/u;

// Most names end in letters of one place each. Segmenting takes longer than all else about a row.
const plainEnd = new RegExp(`[ -~\\p{Script=Han}]{${kept}}$`, "u");
const endOf = (name: string) => plainEnd.exec(name)?.[0]
    ?? [...characters.segment(name.slice(-searched))].slice(-kept).map(({ segment }) => segment).join("");

// A short part, such as a flag or a number, is never cut: there would be more "…" than text.
const wide = /[\u2E80-\uFFEF]/gu;
const isShort = (part: string) => part.length <= 6 && part.replace(wide, "xx").length <= 6;

export function CutName({ name, differsAt, behind }: { name: string; differsAt?: number; behind?: string }) {
    const parts = partsOf(name, differsAt).filter(([, text]) => text);
    const pieces: [kind: string, content: ComponentChildren][] = parts.map(([part, text], at) =>
        [parts.length === 1 ? "whole" : at < parts.length - 1 && isShort(text) ? "short" : part, text]);
    if (parts.length === 1) pieces.push(["end", <i />]); // dragging to here also marks what is cut
    if (behind) pieces.push(["behind", behind]);
    return (
        <span class="cut-name" dir={behind ? "ltr" : "auto"} ref={useSlots(pieces.map(([kind]) => kind))}>
            {pieces.map(([kind, content], at) => <span key={at} slot={String(at)} dir={behind && kind !== "behind" ? "auto" : undefined}>{content}</span>)}
        </span>
    );
}

// Only blocks can be cut side by side, and marked text has a line break between two blocks. So these are in a shadow tree,
// and in the document itself, the pieces are one text.
function useSlots(kinds: string[]) {
    const host = useRef<HTMLSpanElement>(null);
    useLayoutEffect(() => {
        const shadow = host.current!.shadowRoot ?? host.current!.attachShadow({ mode: "open" });
        shadow.replaceChildren(...kinds.map((kind, at) => Object.assign(document.createElement("slot"), { name: String(at), part: `piece ${kind}` })));
    }, [kinds.join()]);
    return host;
}

export function partsOf(name: string, differsAt = name.length): ["beginning" | "difference" | "rest" | "end", string][] {
    if (name.length <= 10 || joinsLetters.test(name)) return [["end", name]];
    const end = name.length - endOf(name).length;
    const difference = differsAt < end ? startOfWord(name, differsAt) : end;
    const [word = ""] = /^\s*\S*\s*/.exec(name.slice(difference, end)) ?? [];
    const rest = difference + word.length;
    return [["beginning", name.slice(0, difference)], ["difference", word], ["rest", name.slice(rest, end)], ["end", name.slice(end)]];
}

function startOfWord(name: string, at: number): number {
    const start = characters.segment(name).containing(at)?.index ?? at;
    return start - (wordBefore.exec(name.slice(Math.max(0, start - searched), start))?.[0].length ?? 0);
}

function commonLength(a: string, b: string): number {
    let length = 0;
    while (length < a.length && a[length] === b[length]) length++;
    return length;
}

// For each name, where it first differs from the one that begins most like it.
export function differencesOf(names: Iterable<string>): ReadonlyMap<string, number> {
    const sorted = [...new Set(names)].sort();
    const common = sorted.map((name, at) => at > 0 ? commonLength(name, sorted[at - 1]!) : 0);
    return new Map(sorted.map((name, at) => [name, Math.max(common[at]!, common[at + 1] ?? 0)]));
}
