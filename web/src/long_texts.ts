// Texts from servers can have any length, and must not freeze the window. A line of 6000 Khmer letters that ends in "…"
// takes WebKit half a minute, and long tooltips and options hold up the whole program. So each element is made with texts
// that can be drawn. Only what is shown is cut: nodes and groups are called by their whole names.
import { type ComponentChildren, Fragment, options, type VNode } from "preact";

export const mostInLine = 300;
const mostInTooltip = 1000;
const mostInProse = 12_000; // with all that the core has said of a failure
const prose: unknown[] = ["p", "strong", "code"]; // which wrap, and so are drawn far sooner

const characters = new Intl.Segmenter();

export function cut(text: string, most = mostInLine): string {
    if (text.length <= most) return text;
    const { index } = characters.segment(text.slice(0, most + 2)).containing(most)!;
    return `${text.slice(0, index)}…`;
}

const fitting = (text: ComponentChildren, most: number) => typeof text === "string" ? cut(text, most) : text;

function cutIn({ type, props }: VNode<{ title?: ComponentChildren }>) {
    if (typeof type !== "string" && type !== Fragment) return; // a component hands its texts on to elements
    const most = prose.includes(type) ? mostInProse : mostInLine;
    const { children, title } = props;
    props.children = Array.isArray(children) ? children.map((child) => fitting(child, most)) : fitting(children, most);
    if (title) props.title = fitting(title, mostInTooltip);
}

export function cutLongTexts() {
    const former = options.vnode;
    options.vnode = (node) => {
        cutIn(node);
        former?.(node);
    };
}
