import assert from "node:assert/strict";
import { beforeEach, test } from "node:test";
import { effect } from "@preact/signals";
import { notices } from "../../notices.ts";
import type { DelayHistory } from "../../program.ts";
import { program, settled } from "../../test_program.ts";
import * as delays from "./delays.ts";
import * as list from "./rows.ts";
import * as proxies from "./state.ts";

const node = (name: string, recordId = name) => ({ kind: "node", name, recordId }) as const;
const group = (name: string, type: string, names: string[], more = {}) =>
    ({ name, type, now: names[0], history: [], members: names.map((name) => node(name)), ...more });
const record = (name: string, history: DelayHistory[] = [], providerName?: string) =>
    ({ name, type: "Vmess", history, source: providerName ? { kind: "provider", providerName } as const : { kind: "core" } as const });
const long_ago = "2020-01-01T00:00:00Z";

const view = {
    global: group("GLOBAL", "Selector", ["A"]),
    groups: [
        group("Main", "Selector", ["a1", "b1", "a2", "c"]),
        group("Hidden", "Selector", ["a1"], { hidden: true }),
        group("Auto", "URLTest", ["a1", "c"], { fixed: "c" }),
    ],
    records: {
        a1: record("a1", [{ time: long_ago, delay: 300 }]),
        a2: record("a2", [{ time: long_ago, delay: 0 }]),
        b1: record("b1"),
        c: record("c", [{ time: long_ago, delay: 100 }], "P"),
    },
};

let answers: Record<string, (args: Record<string, unknown>) => unknown>;
let asked: [string, object][];
let says: ReturnType<typeof program>["says"];

beforeEach(async (context) => {
    asked = [];
    answers = {
        get_proxy_view: () => structuredClone(view),
        get_brask_mode: () => "rule",
        get_tolmo_config: () => ({ default_latency_test: " ", default_latency_timeout: 0 }),
    };
    ({ says } = program((command, args) => {
        if (!command.startsWith("get_")) asked.push([command, args]);
        return answers[command]?.(args) ?? null;
    }));
    const leave = effect(() => void list.rows.value);
    (context as { after?(end: () => void): void }).after?.(leave);
    await proxies.view.refresh();
    await proxies.storedMode.refresh();
});

// "Main: a1 b1 | a2 c"
const shown = () => list.rows.value.map((row) => row.members?.map(({ name }) => name).join(" ") ?? `${row.group.name}:`).join(" | ");
const groupNamed = (name: string) => list.rows.value.find((row) => row.group.name === name)!.group;

test("groups are shown with their nodes in rows, as far as the user wants to see them", async () => {
    list.columns.value = 3;
    assert.equal(shown(), "Main: | a1 b1 a2 | c | Auto:");
    list.toggle(groupNamed("Main"));
    list.toggle(groupNamed("Auto"));
    assert.equal(shown(), "Main: | Auto: | a1 c");
    list.search.value = " A";
    assert.equal(shown(), "Main: | a1 a2 | Auto: | a1");
    list.search.value = "c";
    list.toggle(groupNamed("Main"));
    list.search.value = "";
    list.fastestFirst.value = true;
    assert.equal(shown(), "Main: | c a1 b1 | a2 | Auto: | c a1", "untested ones before those that don't answer");
    list.fastestFirst.value = false;

    answers.get_brask_mode = () => "global";
    says({ event: "tolmo://refresh-brask-config", payload: null });
    await settled();
    assert.equal(list.rows.value[0]!.group.name, "GLOBAL");
});

test("a chosen node counts at once, unless the core refuses it", async () => {
    const main = groupNamed("Main");
    const choice = proxies.choose(main, "b1");
    assert.equal(proxies.currentOf(main), "b1");
    await choice;
    await proxies.view.refresh();
    assert.equal(proxies.currentOf(groupNamed("Main")), "a1", "the core knows better");

    answers.switch_proxy_node = () => Promise.reject({ detail: "Failed Response, gone" });
    await proxies.choose(groupNamed("Main"), "b1");
    assert.equal(proxies.currentOf(groupNamed("Main")), "a1");
    assert.equal(notices.value.at(-1)?.reason, "Failed Response, gone");

    asked = [];
    answers.switch_proxy_node = () => null;
    await proxies.choose(groupNamed("Auto"), "c");
    assert.deepEqual(asked, [["switch_proxy_node", { groupName: "Auto", proxyName: "c", unfix: true }]]);
});

test("the latest measurement counts, the page's or the core's", async () => {
    const main = groupNamed("Main");
    const [a1, b1, a2, c] = main.members;
    const measured = () => [a1, b1, a2, c].map((member) => delays.delayOf(member!));
    assert.deepEqual(measured(), [300, undefined, 0, 100]);

    const test = { testUrl: "https://www.gstatic.com/generate_204", timeout: 10_000 };
    answers["plugin:mihomo|healthcheck_node_in_provider"] = () => ({ delay: 42 });
    await delays.testNode(main, c!);
    answers["plugin:mihomo|delay_group"] = () => ({ a1: 7 });
    const testing = delays.testGroup(main);
    assert.ok(delays.isGroupTested(main));
    await testing;
    assert.ok(!delays.isGroupTested(main));
    assert.deepEqual(measured(), [7, 0, 0, 0]);
    assert.deepEqual(asked, [
        ["plugin:mihomo|healthcheck_node_in_provider", { ...test, providerName: "P", proxyName: "c" }],
        ["plugin:mihomo|delay_group", { ...test, groupName: "Main", keepFixed: true }],
    ]);

    const later = new Date(Date.now() + 1000).toISOString();
    answers.get_proxy_view = () => ({ ...view, records: { ...view.records, a1: record("a1", [{ time: later, delay: 8 }]) } });
    await proxies.view.refresh();
    assert.deepEqual(measured(), [8, 0, 0, 0]);
});
