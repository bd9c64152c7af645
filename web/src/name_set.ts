// A set of names as a signal: the groups that are open, the profiles that are being updated.
import { signal } from "@preact/signals";

export class NameSet {
    readonly #names = signal<ReadonlySet<string>>(new Set());

    has(name: string): boolean {
        return this.#names.value.has(name);
    }

    set(name: string, member: boolean) {
        const names = new Set(this.#names.peek());
        if (member) names.add(name);
        else names.delete(name);
        this.#names.value = names;
    }

    // Holds the name while `work` runs. Does nothing if the name is there already.
    async during(name: string, work: () => Promise<unknown>) {
        if (this.#names.peek().has(name)) return;
        this.set(name, true);
        await work().finally(() => this.set(name, false));
    }
}
