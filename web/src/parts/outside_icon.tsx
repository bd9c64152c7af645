// An icon that a profile or the user names: a web address, a data address, or the text of an SVG.
// It only ever shows in an <img>, where it can neither run script nor load anything.
import { useSignal } from "@preact/signals";
import { useEffect } from "preact/hooks";
import { call } from "../bridge.ts";
import { webAddress } from "../desktop.ts";

// FNV-1a, 64 bits.
function hashOf(text: string): string {
    let hash = 0xcbf29ce484222325n;
    for (const byte of new TextEncoder().encode(text)) hash = BigInt.asUintN(64, (hash ^ BigInt(byte)) * 0x100000001b3n);
    return hash.toString(16);
}

const svg = { type: "image/svg+xml" };

async function load(source: string): Promise<string | undefined> {
    if (source.startsWith("data:image/")) return source;
    if (source.startsWith("<")) return URL.createObjectURL(new Blob([source], svg));
    if (!webAddress(source)) return undefined;
    const path = await call("download_icon_cache", { url: source, name: hashOf(source) });
    const bytes = new Uint8Array(await call("plugin:fs|read_file", { path }));
    const isSvg = new TextDecoder().decode(bytes.subarray(0, 256)).trimStart().startsWith("<");
    return URL.createObjectURL(new Blob([bytes], isSvg ? svg : {})); // other formats are known by their content
}

const loaded = new Map<string, Promise<string | undefined>>();

function loadOnce(source: string): Promise<string | undefined> {
    const loading = loaded.get(source) ?? load(source.trim()).catch(() => {
        loaded.delete(source); // so that the next visit asks again
        return undefined;
    });
    loaded.set(source, loading);
    return loading;
}

export function OutsideIcon({ source }: { source: string }) {
    const shown = useSignal<{ source: string; address?: string } | undefined>(undefined);
    useEffect(() => {
        void loadOnce(source).then((address) => void (shown.value = { source, address }));
    }, [source]);
    const address = shown.value?.source === source && shown.value.address;
    return address ? <img class="outside-icon" alt="" src={address} onError={() => void (shown.value = undefined)} /> : null;
}
