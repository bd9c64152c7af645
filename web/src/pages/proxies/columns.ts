// How many nodes stand side by side: as many as leave room for their names.
import { cut } from "../../long_texts.ts";

const gap = 8;
const aroundName = 28; // a node's padding and border
const narrowest = 190; // for what stands below the name
const mayBeCut = 0.05; // the share of long names, such as the notes "Expires on …" that some providers put among their nodes
const mostMeasured = 500; // of the names, which can be thousands

export function columnsFor(names: readonly string[], width: number, fontFamily: string): number {
    const pen = document.createElement("canvas").getContext("2d")!;
    pen.font = `14px ${fontFamily}`;
    const step = Math.max(1, names.length / mostMeasured);
    const widths: number[] = [];
    for (let at = 0; at < names.length; at += step) widths.push(pen.measureText(cut(names[Math.floor(at)]!)).width);
    widths.sort((a, b) => a - b);
    const usual = widths[Math.ceil(widths.length * (1 - mayBeCut)) - 1] ?? 0;
    const node = Math.max(narrowest, Math.ceil(usual) + aroundName);
    return Math.max(1, Math.floor((width + gap) / (node + gap)));
}
