// What the page asks of the desktop: the clipboard, the browser, and dialogs for files.
import { call } from "./bridge.ts";
import { t } from "./texts.ts";

export const copy = (text: string) => call("plugin:clipboard-manager|write_text", { text });

export function webAddress(text: string | null | undefined): URL | undefined {
    try {
        const address = new URL(text ?? "");
        return ["http:", "https:"].includes(address.protocol) ? address : undefined;
    } catch {
        return undefined;
    }
}

export async function openInBrowser(text: string, { hasSecret = false } = {}) {
    const address = webAddress(text);
    if (!address) throw new Error(t("no_web_address"));
    await call(hasSecret ? "open_secret_url" : "plugin:opener|open_url", { url: address.href });
}

// Both resolve with a path, or with null if the user cancels.
export const chooseFile = (title: string, extensions: string[]) => call("plugin:dialog|open", { title, filters: filters(extensions) });
export const chooseNewFile = (title: string, defaultPath: string, extensions: string[]) =>
    call("plugin:dialog|save", { title, defaultPath, filters: filters(extensions) });

const filters = (extensions: string[]) => [{ name: extensions.map((extension) => `*.${extension}`).join(", "), extensions }];
