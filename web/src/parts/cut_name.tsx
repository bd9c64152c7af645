// A name of which, where it doesn't fit, the part shows that tells it from the others beside it:
//
//     const differences = differencesOf(names);
//     <CutName name={name} differsAt={differences.get(name)} />       香港… 01 | IEPL
//
// Without that place it is cut in the middle, since nodes differ at their ends.
const characters = new Intl.Segmenter();
const kept = 5;
const joinsLetters = /[\p{Script=Arabic}\p{Script=Hebrew}]/u; // or runs from the right: halves would stand in the wrong order
const searched = 64; // a name can be as long as its author likes
const wordBefore = /(?:\p{Nd}+|[\p{Script=Latin}\p{Script=Cyrillic}]+)$/u;

// Most names end in letters of one place each. Segmenting takes longer than all else about a row.
const plainEnd = new RegExp(`[ -~\\p{Script=Han}]{${kept}}$`, "u");
const endOf = (name: string) => plainEnd.exec(name)?.[0]
    ?? [...characters.segment(name.slice(-searched))].slice(-kept).map(({ segment }) => segment).join("");

export function CutName({ name, differsAt }: { name: string; differsAt?: number }) {
    let from = name.length;
    if (name.length > 2 * kept && !joinsLetters.test(name)) {
        from -= endOf(name).length;
        if (differsAt !== undefined && differsAt < from) from = startOfWord(name, differsAt);
    }
    return <span class="cut-name" dir="auto"><span>{name.slice(0, from)}</span><span>{name.slice(from)}</span></span>;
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
