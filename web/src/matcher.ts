// Whether a text holds what the user has typed into a filter, in any letter case. Everything holds a blank filter.
export function matcher(typed: string): (text: string) => boolean {
    const wanted = typed.trim();
    const pattern = new RegExp(wanted.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&"), "i"); // spares a lowercase copy of every text
    return wanted ? (text) => pattern.test(text) : () => true;
}
