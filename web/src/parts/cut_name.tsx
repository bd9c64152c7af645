// A name that is cut in the middle where it doesn't fit, since nodes differ at their ends.
const characters = new Intl.Segmenter();
const kept = 5;
const joinsLetters = /[\p{Script=Arabic}\p{Script=Hebrew}]/u; // or runs from the right: halves would stand in the wrong order

export function CutName({ name }: { name: string }) {
    const last = [...characters.segment(name.slice(-64))].slice(-kept);
    const end = name.length > 2 * kept && !joinsLetters.test(name) ? last.map(({ segment }) => segment).join("") : "";
    return <span class="cut-name" dir="auto"><span>{name.slice(0, name.length - end.length)}</span><span>{end}</span></span>;
}
