import assert from "node:assert/strict";
import { test } from "node:test";
import type { CoreConnections } from "../../program.ts";
import { program, settled } from "../../test_program.ts";
import { closeShown, filter, followConnections, order, shownRows, takeFrame } from "./state.ts";

function frameAt(second: number, downloads: Record<string, number> | null) {
    const connections = downloads && Object.entries(downloads).map(([id, download]) =>
        ({ id, download, upload: 0, start: "", chains: ["Node", "Group"], rule: "Match", metadata: { host: `${id}.example`, destinationPort: "443" } }));
    takeFrame({ connections } as CoreConnections, second * 1000);
}
const shown = () => shownRows.value.map((row) => `${row.connection.id}:${row.downloadSpeed}`).join(" ");

test("speeds follow from the frames, and equal rows keep their order although the core's changes", () => {
    order.value = { by: "download_speed", descending: true };
    frameAt(1, { a: 500, b: 0, c: 0 });
    assert.equal(shown(), "a:0 b:0 c:0");
    frameAt(2, { c: 30, b: 0, a: 500 });
    assert.equal(shown(), "c:30 a:0 b:0");
    frameAt(12, { d: 9, b: 1000, c: 30 }); // after a pause
    assert.equal(shown(), "b:100 c:0 d:0");
    filter.value = " D.EXA";
    assert.equal(shown(), "d:0");
    frameAt(13, null);
    assert.equal(shown(), "");
});

test("with a filter set, only the connections that it shows are closed", async () => {
    const closed: unknown[] = [];
    program((command, args) => void closed.push((args as { connectionId?: string }).connectionId ?? command));
    frameAt(20, { aa: 0, ab: 0, b: 0 });
    filter.value = "aa.";
    await closeShown();
    filter.value = "";
    await closeShown();
    assert.deepEqual(closed, ["aa", "plugin:mihomo|close_all_connections"]);
});

test("the connections of a core that has ended are gone", async () => {
    let mode = "Sidecar";
    const { says } = program((command) => command === "get_runtime_state" ? { mode } : null);
    const leave = followConnections();
    await settled();
    frameAt(30, { a: 0 });
    assert.equal(shown(), "a:0");
    mode = "NotRunning";
    says({ event: "tolmo://run-state-changed", payload: null });
    await settled();
    assert.equal(shown(), "");
    leave();
});
