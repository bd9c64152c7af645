// Whether a text holds all words that the user has typed into a filter, in any order and letter case. A hyphen may be
// missing in the text: the core writes "DomainSuffix" for a profile's "DOMAIN-SUFFIX".
export function matcher(typed: string): (text: string) => boolean {
    const words = typed.split(/\s+/).filter(Boolean);
    const patterns = words.map((word) => new RegExp(word.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&").replace(/-/g, "-?"), "i")); // spares a lowercase copy of every text
    return (text) => patterns.every((pattern) => pattern.test(text));
}
