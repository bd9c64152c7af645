// What goes through the core just now.
import { useEffect } from "preact/hooks";
import { call } from "../../bridge.ts";
import { dateAndTime, duration, perSecond, size } from "../../format.ts";
import { Button, PauseButton } from "../../parts/button.tsx";
import { CutName } from "../../parts/cut_name.tsx";
import { Dialog, openDialog, useCloseDialog } from "../../parts/dialog.tsx";
import { bind, SearchField } from "../../parts/form.tsx";
import { Empty, Facts, Loading, Page, WithCore } from "../../parts/layout.tsx";
import { type Column, Table } from "../../parts/table.tsx";
import { coreRuns } from "../../run_state.ts";
import { t } from "../../texts.ts";
import { type ColumnName, filter, followConnections, knowsProcesses, latest, nodeDifferences, order, paused, type Row, closeShown, shownRows } from "./state.ts";

const speed = (bytes: number) => bytes > 0 ? perSecond(bytes) : <span class="hint">–</span>;

const columns: Column<Row, ColumnName>[] = [
    { name: "host", width: 140, grows: 3.5, cell: ({ host }) => <bdi dir="ltr">{host}</bdi> },
    { name: "process", width: 70, grows: 1.6, rank: 4, cell: ({ process }) => <bdi>{process}</bdi> },
    { name: "rule", width: 80, grows: 1.8, rank: 3, cell: ({ rule }) => <bdi>{rule}</bdi> },
    { name: "chain", width: 90, grows: 3, cell: (row) => <Chain row={row} /> },
    { name: "download_speed", width: 76, numeric: true, cell: (row) => speed(row.downloadSpeed) },
    { name: "upload_speed", width: 76, numeric: true, rank: 2, cell: (row) => speed(row.uploadSpeed) },
    { name: "downloaded", width: 80, numeric: true, rank: 5, cell: (row) => size(row.download) },
    { name: "uploaded", width: 80, numeric: true, rank: 6, cell: (row) => size(row.upload) },
    { name: "age", width: 64, numeric: true, rank: 1, cell: (row) => duration((latest.peek()?.time ?? 0) - row.startedAt) },
];
const withoutProcess = columns.filter(({ name }) => name !== "process");

// The node can be cut too, and is told from the others in use.
function Chain({ row: { chain, connection: { chains: [node = ""] } } }: { row: Row }) {
    return (
        <div dir="ltr" title={chain}>
            <CutName name={node} differsAt={nodeDifferences.value.get(node)} behind={chain.slice(node.length)} />
        </div>
    );
}

export function Connections() {
    useEffect(followConnections, []);
    const closeAll = (
        <Button disabled={!coreRuns.value} failure={t("close_failed")} onClick={closeShown}>
            {t(filter.value.trim() ? "close_shown_connections" : "close_all_connections")}
        </Button>
    );
    return (
        <Page name="connections" buttons={closeAll}>
            <div class="tools"><SearchField label={t("filter")} {...bind(filter)} /><PauseButton paused={paused} /></div>
            <WithCore><List /></WithCore>
        </Page>
    );
}

function List() {
    const frame = latest.value;
    const empty = !frame ? <Loading /> : frame.rows.length > 0 ? <Empty text={t("no_match")} /> : <Empty text={t("no_connections")} hint={t("no_connections_hint")} />;
    const totals = { count: frame?.rows.length ?? 0, down: size(frame?.downloadTotal ?? 0), up: size(frame?.uploadTotal ?? 0) };
    return (
        <>
            <Table isSteady items={shownRows.value} columns={knowsProcesses.value ? columns : withoutProcess} order={order} keyOf={(row) => row.connection.id} label={t("connections")}
                resetOn={filter.value} empty={empty} onOpen={(row) => openDialog(<Details row={row} />)} />
            <p class="hint">{t("connection_totals", totals)}</p>
        </>
    );
}

function Details({ row }: { row: Row }) {
    const close = useCloseDialog();
    const isOpen = latest.value?.rows.includes(row);
    const { id, metadata } = row.connection;
    const end = () => call("plugin:mihomo|close_connection", { connectionId: id }).then(close);
    return (
        <Dialog title={row.host} buttons={isOpen && <Button failure={t("close_failed")} onClick={end}>{t("close_connection")}</Button>}>
            <Facts facts={[
                [t("state"), t(isOpen ? "connection_open" : "connection_closed")],
                [t("type"), `${metadata.type} (${metadata.network})`],
                [t("source"), metadata.sourceIP && `${metadata.sourceIP}:${metadata.sourcePort}`], // none for the core's own downloads
                [t("destination"), metadata.destinationIP], // "remoteDestination" is the node's address
                [t("process"), metadata.processPath || metadata.process || t("process_unknown")],
                [t("rule"), row.rule],
                [t("chain"), row.chain],
                [t("downloaded"), `${size(row.download)} (${perSecond(row.downloadSpeed)})`],
                [t("uploaded"), `${size(row.upload)} (${perSecond(row.uploadSpeed)})`],
                [t("started"), dateAndTime(row.startedAt)],
            ]} />
        </Dialog>
    );
}
