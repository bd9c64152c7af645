// Whether a text holds all words that the user has typed into a filter, in any order and letter case. A hyphen may be
// missing in the text: the core writes "DomainSuffix" for a profile's "DOMAIN-SUFFIX". Turkish has İ and I for i and ı, so
// each of them finds all four.
export function matcher(typed: string): (text: string) => boolean {
    const words = typed.split(/\s+/).filter(Boolean);
    const patterns = words.map((word) => new RegExp(word.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&").replace(/-/g, "-?").replace(/[iıIİ]/g, "[iıIİ]"), "i")); // spares a lowercase copy of every text
    return (text) => patterns.every((pattern) => pattern.test(text));
}
