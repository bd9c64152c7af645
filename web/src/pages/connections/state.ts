// The core's open connections, with the speeds that follow from one frame to the next.
import { computed, signal } from "@preact/signals";
import { call } from "../../bridge.ts";
import { follow } from "../../feed.ts";
import { matcher } from "../../matcher.ts";
import { differencesOf } from "../../parts/cut_name.tsx";
import type { Order } from "../../parts/table.tsx";
import type { Channel, CoreConnection, CoreConnections } from "../../program.ts";
import { coreRuns, whileCoreIsShown } from "../../run_state.ts";

// One object for as long as the connection lasts: thousands come every second, and only their counters change.
export interface Row {
    connection: CoreConnection;
    host: string;
    process: string;
    rule: string;
    chain: string;
    startedAt: number;
    download: number;
    upload: number;
    downloadSpeed: number;
    uploadSpeed: number;
    searchText: string;
    frame: number; // the last one that had it
}

function rowOf(connection: CoreConnection): Row {
    const { metadata, rulePayload, download, upload } = connection;
    const name = metadata.host || metadata.sniffHost || metadata.destinationIP;
    const host = `${name.includes(":") ? `[${name}]` : name}:${metadata.destinationPort}`;
    const rule = rulePayload ? `${connection.rule} ${rulePayload}` : connection.rule;
    const chain = connection.chains.join(" ‹ "); // the node first, so that a narrow column shows it
    const { process, destinationIP, sourceIP, network } = metadata;
    const searchText = `${host}\n${process}\n${rule}\n${chain}\n${destinationIP}\n${sourceIP}\n${network}`;
    const startedAt = Date.parse(connection.start) || 0;
    return { connection, host, process, rule, chain, startedAt, download, upload, downloadSpeed: 0, uploadSpeed: 0, searchText, frame: 0 };
}

const collator = new Intl.Collator(undefined, { numeric: true });
const comparisons = {
    host: (a, b) => collator.compare(a.host, b.host),
    process: (a, b) => collator.compare(a.process, b.process),
    rule: (a, b) => collator.compare(a.rule, b.rule),
    chain: (a, b) => collator.compare(a.chain, b.chain),
    download_speed: (a, b) => a.downloadSpeed - b.downloadSpeed,
    upload_speed: (a, b) => a.uploadSpeed - b.uploadSpeed,
    downloaded: (a, b) => a.download - b.download,
    uploaded: (a, b) => a.upload - b.upload,
    age: (a, b) => b.startedAt - a.startedAt,
} satisfies Record<string, (a: Row, b: Row) => number>;
export type ColumnName = keyof typeof comparisons;

export const filter = signal("");
export const order = signal<Order<ColumnName>>({ by: "age", descending: false });
export const paused = signal(false);

const byId = new Map<string, Row>();
let frameNumber = 0;
export const latest = signal<{ rows: Row[]; time: number; downloadTotal: number; uploadTotal: number } | undefined>(undefined);

export function takeFrame({ connections, downloadTotal, uploadTotal }: CoreConnections, time = Date.now()) {
    const before = latest.peek();
    const seconds = Math.max(1, Math.round((time - (before?.time ?? time)) / 1000));
    const frame = ++frameNumber;
    const added: Row[] = [];
    for (const connection of connections ?? []) {
        let row = byId.get(connection.id);
        if (!row) {
            byId.set(connection.id, row = rowOf(connection));
            added.push(row);
        }
        row.downloadSpeed = (connection.download - row.download) / seconds;
        row.uploadSpeed = (connection.upload - row.upload) / seconds;
        row.download = connection.download;
        row.upload = connection.upload;
        row.frame = frame;
    }
    const kept = (before?.rows ?? []).filter((row) => row.frame === frame || !byId.delete(row.connection.id));
    latest.value = { rows: kept.concat(added), time, downloadTotal, uploadTotal };
}

// The core looks up a connection's process only if a rule needs it.
export const knowsProcesses = computed(() => latest.value?.rows.some(({ process }) => process) ?? false);

// As one text, which stays the same from one frame to the next.
const nodesInUse = computed(() => [...new Set(latest.value?.rows.map(({ connection }) => connection.chains[0] ?? ""))].sort().join("\n"));
export const nodeDifferences = computed(() => differencesOf(nodesInUse.value.split("\n")));

// Sorts in place: the rows stay in their last order, so equal ones don't jump and little is left to do.
const sorted = computed(() => {
    const { by, descending } = order.value;
    const compare = comparisons[by];
    return { rows: latest.value?.rows.sort(descending ? (a, b) => compare(b, a) : compare) ?? [] };
});

export const shownRows = computed(() => {
    const matches = matcher(filter.value);
    return sorted.value.rows.filter((row) => matches(row.searchText));
});

// A few at a time: each is a request of its own, and there may be thousands.
export async function closeShown() {
    if (!filter.peek().trim()) return void await call("plugin:mihomo|close_all_connections");
    const left = shownRows.peek().map(({ connection }) => connection.id);
    const closeNext = async () => {
        for (let connectionId = left.pop(); connectionId; connectionId = left.pop()) await call("plugin:mihomo|close_connection", { connectionId });
    };
    await Promise.all(Array.from({ length: 8 }, closeNext));
}

// For as long as the page is shown.
export function followConnections(): () => void {
    paused.value = false;
    const open = (onMessage: Channel<CoreConnections | string>) => call("plugin:mihomo|ws_connections", { onMessage });
    const leave = whileCoreIsShown(() => follow<CoreConnections>(open, (frame) => paused.peek() || takeFrame(frame)));
    const forgetWithCore = coreRuns.subscribe((runs) => runs || forget());
    return () => {
        leave();
        forgetWithCore();
        forget();
    };
}

function forget() {
    byId.clear();
    latest.value = undefined;
}
