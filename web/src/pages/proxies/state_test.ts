import assert from "node:assert/strict";
import { beforeEach, test } from "node:test";
import { effect } from "@preact/signals";
import { notices } from "../../notices.ts";
import { profileList } from "../../profile_list.ts";
import type { DelayHistory } from "../../program.ts";
import { path } from "../../route.ts";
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

const choices = (now: Record<string, string> = {}, revision = "1") =>
    ({ revision, groups: [view.global, ...view.groups].map(({ name, now: usual, fixed }: { name: string; now?: string; fixed?: string }) =>
        ({ name, now: now[name] ?? usual, fixed })) });

let answers: Record<string, (args: Record<string, unknown>) => unknown>;
let asked: [string, object][];
let says: ReturnType<typeof program>["says"];

beforeEach(async (context) => {
    asked = [];
    answers = {
        get_proxy_view: () => structuredClone(view),
        get_lists_revision: () => ({ profile: "R1", revision: "1" }),
        get_group_choices: () => choices(),
        get_brask_mode: () => "rule",
        get_tolmo_config: () => ({ default_latency_test: " ", default_latency_timeout: 0 }),
    };
    ({ says } = program((command, args) => {
        if (!command.startsWith("get_")) asked.push([command, args]);
        return answers[command]?.(args) ?? null;
    }));
    const leave = effect(() => void list.rows.value);
    (context as { after?(end: () => void): void }).after?.(leave);
    await proxies.proxyView.refresh();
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

test("the mode is that of the running core, in which a panel may have chosen another", async () => {
    const cases: [running: string, config: object, mode: string][] = [
        ["Sidecar", { mode: "global", mixedPort: 7897 }, "global"],
        ["Sidecar", { mode: "global", mixedPort: 0 }, "rule"], // it has only just started
        ["NotRunning", { mode: "global", mixedPort: 7897 }, "rule"],
    ];
    for (const [running, config, mode] of cases) {
        answers.get_runtime_state = () => ({ mode: running });
        answers["plugin:mihomo|get_base_config"] = () => config;
        says({ event: "tolmo://run-state-changed", payload: null });
        await settled();
        assert.equal(proxies.mode.value, mode);
    }
});

test("a group that was picked in the tray is open and waits to be scrolled to, unless it has gone", async () => {
    (globalThis as { history?: object }).history = { pushState() {} };
    list.columns.value = 3;
    for (const [name, waits] of [["Auto", true], ["Gone", false]] as const) {
        answers.take_picked_group = () => name;
        list.search.value = "b1";
        list.followPickedGroups();
        await settled();
        assert.match(shown(), /Auto: \| a1 c$/);
        assert.equal(list.pickedGroup.value, waits ? name : undefined);
    }
    assert.equal(path.value, "/proxies");
});

test("a chosen node counts until a report that was asked for after the core has taken it", async () => {
    const main = groupNamed("Main");
    const reports: ((report: unknown) => void)[] = [];
    answers.get_group_choices = () => new Promise((report) => void reports.push(report));
    const early = proxies.proxyView.refresh();
    await settled();
    const choice = proxies.choose(main, "b1");
    await choice;
    reports.shift()!(choices());
    await settled();
    assert.equal(proxies.currentOf(main), "b1", "the report may be older than the choice");
    reports.shift()!(choices({ Main: "a2" }));
    await early;
    assert.equal(proxies.currentOf(main), "a2", "the core knows better");

    answers.get_group_choices = () => choices({ Main: "a2" });
    answers.switch_proxy_node = () => Promise.reject({ detail: "Failed Response, b1 doesn't answer", fault: { values: { said: "b1 doesn't answer" } } });
    await proxies.choose(main, "b1");
    assert.equal(proxies.currentOf(main), "a2");
    assert.equal(notices.value.at(-1)?.reason, "b1 doesn't answer");

    asked = [];
    answers.switch_proxy_node = () => null;
    await proxies.choose(groupNamed("Auto"), "c");
    assert.deepEqual(asked, [["switch_proxy_node", { groupName: "Auto", proxyName: "c", unfix: true }]]);
});

test("the lists that need the groups' choices after a change share one question", async () => {
    const leave = effect(() => void proxies.connectsWithoutNodes.value);
    await settled();
    let questions = 0;
    answers.get_group_choices = () => (questions++, choices());
    says({ event: "tolmo://refresh-brask-config", payload: null });
    await settled();
    assert.equal(questions, 1);
    leave();
});

test("the nodes are asked for again only if they have changed, and another profile's aren't shown meanwhile", async () => {
    let fetched = 0;
    answers.get_proxy_view = () => (fetched++, structuredClone(view));
    const change = async () => {
        says({ event: "tolmo://refresh-brask-config", payload: null });
        await settled();
    };
    answers.get_group_choices = () => choices({ Auto: "a1" });
    await change();
    assert.equal(fetched, 0);
    assert.equal(proxies.currentOf(groupNamed("Auto")), "a1");
    answers.get_group_choices = () => choices({}, "2");
    await change();
    assert.equal(fetched, 1);

    let answer: (view: object) => void;
    answers.get_proxy_view = () => new Promise((given) => void (answer = given));
    answers.get_lists_revision = () => ({ profile: "R1", revision: "2" });
    await change();
    assert.notEqual(shown(), "", "an edited profile keeps its list until the new one is there");
    answer!(view);
    answers.get_lists_revision = () => ({ profile: "R2", revision: "3" });
    await change();
    assert.equal(shown(), "");
    answer!(view);
    await settled();
    assert.notEqual(shown(), "");

    const tellOfSwitch = async (current: string) => {
        answers.get_profiles = () => ({ current });
        says({ event: "profile-changed", payload: current });
        await settled();
    };
    await tellOfSwitch("R3");
    assert.equal(shown(), "", "the profile in use is shown already");
    answers.get_lists_revision = () => ({ profile: "R3", revision: "3" });
    await change();
    assert.notEqual(shown(), "", "the new profile has the same nodes");

    answers.get_lists_revision = () => ({ profile: "R3", revision: "4" });
    await change();
    answers.get_lists_revision = () => ({ profile: "R4", revision: "5" });
    answer!(view);
    await settled();
    assert.equal(shown(), "", "a list that was asked for amid a switch may be either profile's");
    answer!(view);
    await settled();
});

test("each result of a group's test shows as it comes, and the latest measurement counts", async () => {
    const main = groupNamed("Main");
    const [a1, b1, a2, c] = main.members;
    const measured = () => [a1, b1, a2, c].map((member) => delays.delayOf(member!));
    const tested = () => [a1, b1, a2, c].map((member) => delays.isNodeTested(member!));
    assert.deepEqual(measured(), [300, undefined, 0, 100]);

    const test = { testUrl: "https://www.gstatic.com/generate_204", timeout: 10_000 };
    let done: (answer: null) => void;
    answers.test_nodes = () => new Promise((given) => void (done = given));
    const testing = delays.testGroup(main);
    await settled();
    const { onDelays, ...args } = asked.at(-1)![1] as { onDelays: string };
    assert.deepEqual(args, { ...test, nodes: [{ name: "a1" }, { name: "b1" }, { name: "a2" }, { name: "c", providerName: "P" }] });
    says({ channel: Number(onDelays.split(":")[1]), message: [{ index: 3, delay: 42 }, { index: 0, delay: 0 }] });
    assert.deepEqual(measured(), [0, undefined, 0, 42]);
    assert.deepEqual(tested(), [false, true, true, false]);
    assert.ok(delays.isGroupTested(main));
    done!(null);
    await testing;
    assert.ok(!delays.isGroupTested(main));
    assert.deepEqual(tested(), [false, false, false, false]);

    const later = new Date(Date.now() + 1000).toISOString();
    answers.get_proxy_view = () => ({ ...view, records: { ...view.records, a1: record("a1", [{ time: later, delay: 8 }]) } });
    await proxies.proxyView.reload();
    assert.deepEqual(measured(), [8, undefined, 0, 42]);
});

test("the nodes that are sorted by delay keep their places until their whole group was tested", async () => {
    list.columns.value = 4;
    list.fastestFirst.value = true;
    const before = shown();
    answers.test_nodes = ({ nodes, onDelays }) => {
        const message = (nodes as object[]).map((_, index) => ({ index, delay: 1 + index }));
        says({ channel: Number(String(onDelays).split(":")[1]), message });
    };
    const main = groupNamed("Main");
    await delays.testNode(main, main.members[1]!); // b1, now the fastest
    assert.equal(shown(), before);
    await delays.testGroup(main);
    assert.match(shown(), /b1 a2 c/);
    list.fastestFirst.value = false;
});

test("a screen reader says how a node's test has ended, and no earlier result", async () => {
    const member = groupNamed("Main").members[1]!;
    const announced = () => asked.splice(0).filter(([command]) => command === "announce").map(([, args]) => args);
    answers.test_nodes = ({ onDelays }) => void says({ channel: Number(String(onDelays).split(":")[1]), message: [{ index: 0, delay: 0 }] });
    await delays.testNode(groupNamed("Main"), member);
    assert.deepEqual(announced(), [{ text: "b1\nNo answer" }]);
    answers.test_nodes = () => null; // as after a switch to another profile
    await delays.testNode(groupNamed("Main"), member);
    assert.deepEqual(announced(), []);
});

test("what the core has measured since it told the list is shown of the nodes in view", async () => {
    const [a1, b1] = groupNamed("Main").members;
    const known = delays.delayOf(a1!);
    answers.get_latest_delays = () => [{ time: long_ago, delay: 98 }, { time: "2090-01-01T00:00:00Z", delay: 99 }];
    const forget = [a1!, b1!].map(delays.followDelay);
    const leave = effect(() => void delays.delayOf(b1!));
    await settled();
    const shown = [a1!, b1!].map(delays.delayOf);
    leave();
    forget.forEach((end) => end());
    assert.deepEqual(shown, [known, 99]);
    assert.ok(delays.isListUntested.value);
});

test("it is known that all traffic leaves directly: without rules and groups, or by the choice for everything", async () => {
    const leave = effect(() => void proxies.connectsDirectly.value);
    const leavesDirectly = async (mode: string, now: object[], rest?: string) => {
        answers.get_brask_mode = () => mode;
        answers.get_lists_revision = () => ({ profile: "R1", revision: "1", rest });
        answers.get_group_choices = () => ({ revision: "2", groups: now });
        says({ event: "tolmo://refresh-brask-config", payload: null });
        await settled();
        return proxies.connectsDirectly.value;
    };
    const [direct, node] = ["DIRECT", "a1"].map((now) => ({ name: "GLOBAL", now }));
    assert.ok(await leavesDirectly("rule", [direct!]));
    assert.ok(await leavesDirectly("rule", [direct!], "DIRECT"));
    assert.ok(!await leavesDirectly("rule", [direct!], "Main"));
    assert.ok(!await leavesDirectly("rule", [direct!, { name: "Main", now: "a1" }]));
    assert.ok(await leavesDirectly("global", [direct!], "Main"));
    assert.ok(!await leavesDirectly("global", [node!]));
    assert.ok(await leavesDirectly("direct", [node!], "Main"));
    answers.get_proxy_view = () => ({ ...view, records: { ...view.records, a1: { ...record("a1"), type: "Direct" } } });
    await proxies.proxyView.reload();
    assert.ok(await leavesDirectly("global", [node!]), "a node can be one in name only");
    leave();
});

test("it is known which node UDP goes past: where the last rule leads, or else the group that is shown", async () => {
    const leave = effect(() => void proxies.nodeWithoutUdp.value);
    const nodePassedBy = async (groups: object[], rest?: string, mode = "rule") => {
        answers.get_brask_mode = () => mode;
        answers.get_lists_revision = () => ({ profile: "R1", revision: "1", rest });
        answers.get_group_choices = () => ({ revision: "2", groups });
        says({ event: "tolmo://refresh-brask-config", payload: null });
        await settled();
        return proxies.nodeWithoutUdp.value;
    };
    const main = { name: "Main", now: "Auto", udp: false }, auto = { name: "Auto", now: "c", udp: false };
    assert.equal(await nodePassedBy([main, auto], "Main"), "c");
    assert.equal(await nodePassedBy([main, auto], "Main", "global"), undefined, "there nothing is passed by");
    assert.equal(await nodePassedBy([main, auto], "DIRECT"), "c");
    assert.equal(await nodePassedBy([main, auto, { name: "Rest", now: "a1", udp: true }], "Rest"), undefined);
    answers.get_proxy_view = () => ({ ...view, records: { ...view.records, a1: { ...record("a1"), udp: false } } });
    await proxies.proxyView.reload();
    assert.equal(await nodePassedBy([], "a1"), "a1", "a rule can lead to a node itself");
    leave();
});

test("it is known whether most traffic leads to a group without nodes, and when they arrive", async () => {
    answers.get_runtime_state = () => ({ mode: "Sidecar" });
    answers.get_lists_revision = () => ({ profile: "R1", revision: "1", rest: "Main" });
    answers.get_group_choices = () => choices({ Main: "Auto", Auto: "COMPATIBLE" });
    const leave = proxies.awaitNodes();
    says({ event: "tolmo://run-state-changed", payload: null });
    await settled();
    assert.ok(proxies.connectsWithoutNodes.value);
    assert.equal(proxies.shownNode("COMPATIBLE"), "No nodes yet: connects directly");
    answers.get_runtime_state = () => ({ mode: "Sidecar", loadingProviders: true });
    says({ event: "tolmo://run-state-changed", payload: null });
    await settled();
    assert.equal(proxies.shownNode("COMPATIBLE"), "Loading providers…");

    answers.get_brask_mode = () => "global";
    says({ event: "tolmo://refresh-brask-config", payload: null });
    await settled();
    assert.ok(!proxies.connectsWithoutNodes.value, "no rule counts now");
    answers.get_brask_mode = () => "rule";
    says({ event: "tolmo://refresh-brask-config", payload: null });
    await settled();
    assert.ok(proxies.connectsWithoutNodes.value);

    answers.get_group_choices = () => choices({ Main: "Auto", Auto: "a1" });
    await new Promise((later) => setTimeout(later, 2050));
    assert.ok(!proxies.connectsWithoutNodes.value);
    leave();
});

test("a measurement belongs to its profile, though another one has nodes of the same names", async () => {
    const use = async (uid: string) => {
        answers.get_profiles = () => ({ current: uid, items: ["R1", "R2"].map((uid) => ({ uid, type: "local" })) });
        answers.get_lists_revision = () => ({ profile: uid, revision: uid });
        await profileList.refresh();
        await proxies.proxyView.refresh();
    };
    const ofNode = () => delays.delayOf(groupNamed("Main").members[1]!);
    await use("R1");
    answers.test_nodes = ({ onDelays }) => void says({ channel: Number(String(onDelays).split(":")[1]), message: [{ index: 0, delay: 12 }] });
    await delays.testNode(groupNamed("Main"), groupNamed("Main").members[1]!);
    assert.equal(ofNode(), 12);
    await use("R2");
    assert.equal(ofNode(), undefined);
    await use("R1");
    assert.equal(ofNode(), 12);
});
