// Between what the user types or presses, and what the settings store.

export const bypassEntries = (list: string) => list.split(/[;,\n]/).map((entry) => entry.trim()).filter(Boolean);

// A name or address, with wildcards, a port or a prefix length.
export const isBypassEntry = (entry: string) =>
    /^(<local>|\.?[\p{L}\p{N}*_-]+(\.[\p{L}\p{N}*_-]+)*(:\d{1,5})?|\[?[\da-f*]*(:[\da-f*.]*){2,7}\]?)(\/\d{1,3})?$/iu.test(entry);

export function storedHost(typed: string): string {
    const host = typed.trim() || "127.0.0.1";
    return /^[\da-f]*:[\da-f]*:[\da-f:.]*$/i.test(host) ? `[${host}]` : host;
}

// `controller` is "host:port".
export function dashboardAddress(template: string, controller: string, secret: string): string {
    const values = { "%host": "127.0.0.1", "%port": controller.split(":").at(-1)!, "%secret": encodeURIComponent(secret) };
    return template.trim().replace(/%host|%port|%secret/g, (name) => values[name as keyof typeof values]);
}

// The keys by their function; stored as "function,keys".
export function readHotkeys(stored: readonly string[]): Map<string, string> {
    return new Map(stored.flatMap((entry) => {
        const [, name, keys] = /^\s*([^,]+?)\s*,\s*(.+?)\s*$/.exec(entry) ?? [];
        return name && keys ? [[name, keys] as const] : [];
    }));
}

export const writeHotkeys = (hotkeys: Map<string, string>) => [...hotkeys].filter(([, keys]) => keys).map((entry) => entry.join(","));

type KeyPress = Pick<KeyboardEvent, "code" | "ctrlKey" | "altKey" | "shiftKey" | "metaKey">;

// "Ctrl+Shift+D". Undefined for a modifier alone, and for a key that is needed for typing.
export function combinationOf({ code, ctrlKey, altKey, shiftKey, metaKey }: KeyPress): string | undefined {
    if (/^(Control|Alt|Shift|Meta|OS|Super|Unidentified|$)/.test(code) || !(ctrlKey || altKey || metaKey || /^F\d/.test(code))) return undefined;
    return [ctrlKey && "Ctrl", altKey && "Alt", shiftKey && "Shift", metaKey && "Super", code.replace(/^Key/, "")].filter(Boolean).join("+");
}

// Whether no text needs this stored combination, which may come from a backup. The program registers no others.
export const leavesTypingAlone = (keys: string) =>
    /(^|\+)\s*f\d+\s*$/i.test(keys) || keys.split("+").slice(0, -1).some((modifier) => modifier.trim().toLowerCase() !== "shift");

export function isSameCombination(a: string, b: string): boolean {
    const plain = (keys: string) => keys.toLowerCase().split("+")
        .map((key) => key.trim().replace(/^(cmdorctrl|commandorcontrol|control)$/, "ctrl").replace(/^(key|digit)(?=.$)/, "")).sort().join();
    return plain(a) === plain(b);
}

// Of an address in a WebDAV listing.
export function fileNameOf(href: string): string {
    const name = href.split("/").filter(Boolean).at(-1) ?? "";
    try {
        return decodeURIComponent(name);
    } catch {
        return name;
    }
}
