// How many nodes stand side by side: as many as leave room for their names.
const gap = 8;
const aroundName = 28; // a node's padding and border
const narrowest = 190; // for what stands below the name
const unusual = 0.05; // of the names may be cut: notes such as "Expires on …", which some providers put among their nodes
const measured = 500; // of thousands

export function columnsFor(names: readonly string[], width: number, fontFamily: string): number {
    const pen = document.createElement("canvas").getContext("2d")!;
    pen.font = `14px ${fontFamily}`;
    const step = Math.max(1, names.length / measured);
    const widths: number[] = [];
    for (let at = 0; at < names.length; at += step) widths.push(pen.measureText(names[Math.floor(at)]!).width);
    widths.sort((a, b) => a - b);
    const usual = widths[Math.ceil(widths.length * (1 - unusual)) - 1] ?? 0;
    const node = Math.max(narrowest, Math.ceil(usual) + aroundName);
    return Math.max(1, Math.floor((width + gap) / (node + gap)));
}
